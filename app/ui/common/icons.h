// The icons of all screens, named after what they stand for.
#pragma once

#include "ui/common/palette.h"

#include <QWidget>

class QPainter;

namespace vossik {

// Codes of the icon font; tools/cut_icon_font.py cuts the font down to these.
enum class Icon : char16_t {
    none = 0,
    back = 0xE048,         // arrow-left
    forward = 0xE049,      // arrow-right
    next = 0xE06F,         // chevron-right
    expand = 0xE06D,       // chevron-down
    collapse = 0xE070,     // chevron-up
    moveUp = 0xE04A,       // arrow-up
    moveDown = 0xE042,     // arrow-down
    sort = 0xE37D,         // arrow-up-down
    check = 0xE06C,        // check
    close = 0xE1B2,        // x
    plus = 0xE13D,         // plus
    minus = 0xE11C,        // minus
    success = 0xE226,      // circle-check
    failed = 0xE084,       // circle-x
    warning = 0xE193,      // triangle-alert
    error = 0xE077,        // circle-alert
    info = 0xE0F9,         // info
    help = 0xE082,         // circle-question-mark
    copy = 0xE09E,         // copy
    refresh = 0xE145,      // refresh-cw
    search = 0xE151,       // search
    edit = 0xE1F9,         // pencil
    remove = 0xE18E,       // trash-2
    undo = 0xE2A1,         // undo-2
    save = 0xE14D,         // save
    share = 0xE156,        // share-2
    openOutside = 0xE0B9,  // external-link
    link = 0xE102,         // link
    upload = 0xE19E,       // upload
    download = 0xE0B2,     // download
    importFile = 0xE32A,   // file-up
    file = 0xE0CC,         // file-text
    folder = 0xE247,       // folder-open
    image = 0xE0F6,        // image
    attach = 0xE12D,       // paperclip
    send = 0xE152,         // send
    more = 0xE0B6,         // ellipsis
    moreVertical = 0xE0B7, // ellipsis-vertical
    drag = 0xE0EB,         // grip-vertical
    filter = 0xE460,       // list-filter
    list = 0xE106,         // list
    adjust = 0xE29A,       // sliders-horizontal
    lock = 0xE10B,         // lock
    show = 0xE0BA,         // eye
    hide = 0xE0BB,         // eye-off
    mail = 0xE10F,         // mail
    code = 0xE1FF,         // shield-check
    key = 0xE4A3,          // key-round
    user = 0xE19F,         // user
    users = 0xE1A4,        // users
    signIn = 0xE10D,       // log-in
    signOut = 0xE10E,      // log-out
    qrCode = 0xE1DF,       // qr-code
    home = 0xE0F5,         // house
    connect = 0xE140,      // power
    disconnect = 0xE45D,   // unplug
    plug = 0xE37F,         // plug
    speed = 0xE1BF,        // gauge
    lightning = 0xE1B4,    // zap
    globe = 0xE0E8,        // globe
    route = 0xE53E,        // route
    rules = 0xE440,        // split
    chain = 0xE529,        // layers
    server = 0xE153,       // server
    router = 0xE3BF,       // router
    network = 0xE125,      // network
    wifi = 0xE1AE,         // wifi
    noWifi = 0xE1AF,       // wifi-off
    radar = 0xE497,        // radar
    activity = 0xE038,     // activity
    favorite = 0xE176,     // star
    place = 0xE111,        // map-pin
    shield = 0xE158,       // shield
    shieldAlert = 0xE1FE,  // shield-alert
    block = 0xE051,        // ban
    pause = 0xE07F,        // circle-pause
    store = 0xE3E4,        // store
    plan = 0xE129,         // package
    order = 0xE3D3,        // receipt
    orders = 0xE086,       // clipboard-list
    card = 0xE0AA,         // credit-card
    wallet = 0xE204,       // wallet
    coupon = 0xE20F,       // ticket
    tag = 0xE17F,          // tag
    crown = 0xE1D6,        // crown
    gift = 0xE0E1,         // gift
    bell = 0xE059,         // bell
    announcement = 0xE235, // megaphone
    inbox = 0xE0F7,        // inbox
    support = 0xE5BD,      // headset
    chat = 0xE116,         // message-circle
    settings = 0xE154,     // settings
    tools = 0xE1B1,        // wrench
    terminal = 0xE181,     // terminal
    bug = 0xE20C,          // bug
    palette = 0xE1DD,      // palette
    light = 0xE178,        // sun
    dark = 0xE11E,         // moon
    systemLook = 0xE2B2,   // sun-moon
    language = 0xE0FE,     // languages
    history = 0xE1F5,      // history
    clock = 0xE087,        // clock
    calendar = 0xE063,     // calendar
    waiting = 0xE296,      // hourglass
    desktop = 0xE11D,      // monitor
    laptop = 0xE1CD,       // laptop
    phone = 0xE163,        // smartphone
    core = 0xE0A9,         // cpu
    update = 0xE286,       // rocket
    maximize = 0xE167,     // square
};

// An icon drawn in lines, or as a filled shape for what is on: a favourite, the page that is open.
enum class IconFill { lines, shape };

// Fills the square in the middle of the rectangle. Arrows follow the painter's direction of writing.
void paintIcon(QPainter& painter, const QRectF& rectangle, Icon icon, const QColor& color,
               IconFill fill = IconFill::lines);

// An icon by itself, in a colour of the palette.
class IconLabel : public QWidget {
    Q_OBJECT

public:
    explicit IconLabel(Icon icon, int size, PaletteColor color = &AppPalette::textSecondary,
                       QWidget* parent = nullptr);

    void setIcon(Icon icon, IconFill fill = IconFill::lines);
    void setColor(PaletteColor color);

protected:
    void paintEvent(QPaintEvent* event) override;

private:
    Icon m_icon;
    IconFill m_fill = IconFill::lines;
    PaletteColor m_color;
};

} // namespace vossik

/*
 * Lets the user replace theme colours of the airport with his own, for the light and the dark
 * theme at once. Each card holds one colour and checks it; the editor has one set of sliders that
 * works on the selected card. Typing and sliding both end in the card's take(), whose signals make
 * the editor load the sliders, repaint the previews and decide whether Apply is offered. Nothing
 * is stored while the dialog is open: it closes with a result, and the coroutine at the end saves
 * it.
 */
#include "ui/settings/theme_colours_editor.h"

#include "base/error.h"
#include "ui/common/error_display.h"
#include "ui/common/layout.h"

#include <QMouseEvent>
#include <QVBoxLayout>

namespace vossik {

// Six digits without the alpha channel: red 10, green 20 and blue 30 give "#0A141E".
static QString colorText(const QColor& color) {
    return color.name(QColor::HexRgb).toUpper();
}

static Panel::Look filledWith(std::function<QColor()> color) {
    // The look keeps the function, not a colour, so it reads the present colour whenever it is
    // evaluated. After a change a repaint is enough.
    return [color = std::move(color)](const AppPalette& palette) {
        return Surface{.background = color(), .border = palette.border, .radius = 12};
    };
}

// --- One colour ---

ThemeColorCard::ThemeColorCard(ThemeColorSlot slot, ThemeColoursEditor::Slot colors, QWidget* parent)
    : Panel(parent)
    , m_colors(std::move(colors))
    , m_color(parseBrandColor(m_colors.own).value_or(m_colors.airportColor))
    , m_isOwn(!m_colors.own.isEmpty())
    , m_swatch(new Panel(filledWith([this] { return m_color; })))
    , m_state(new TextLabel(appTextTheme::labelSmall))
    , m_input(new FormTextField(labelOf(slot)))
    , m_reset(new AppButton(Icon::undo, {u"恢复机场默认", u"Use airport default"})) {
    const QString key = name(slot);
    setObjectName(QStringLiteral("personal_theme_color_") + key);
    m_input->setObjectName(QStringLiteral("personal_theme_color_input_") + key);
    m_reset->setObjectName(QStringLiteral("personal_theme_color_reset_") + key);
    m_swatch->setFixedSize(44, 44);
    m_input->setHint(QStringLiteral("#RRGGBB"));
    m_input->setText(colorText(m_color));
    // The hash and six digits.
    m_input->editor().setMaxLength(7);
    QFont capitals = m_input->editor().font();
    // The capitals are only drawn: the text of the field keeps the case in which it was typed.
    capitals.setCapitalization(QFont::AllUppercase);
    m_input->editor().setFont(capitals);
    m_input->editor().installEventFilter(this);

    auto* row = new QHBoxLayout(this);
    setRowMargins(*row, 12, 8, 10);
    row->setSpacing(12);
    auto* texts = new QVBoxLayout;
    texts->setSpacing(4);
    texts->addWidget(m_input);
    texts->addWidget(m_state);
    row->addWidget(m_swatch, 0, Qt::AlignTop);
    row->addLayout(texts, 1);
    row->addWidget(m_reset, 0, Qt::AlignTop);

    // Connected only after the first setText() above, since take() would otherwise mark an airport
    // colour as the user's own.
    connect(&m_input->editor(), &QLineEdit::textChanged, this, &ThemeColorCard::take);
    connect(m_reset, &QPushButton::clicked, this, &ThemeColorCard::reset);
    setSelected(false);
    // A stored colour goes through the same check as a typed one, so one that can no longer be
    // read on starts out as invalid. The signals sent here reach nobody, as the editor connects
    // only after the card is built.
    if (m_isOwn)
        take();
    showState();
}

// Light and dark slots share their labels; the heading of the group tells them apart.
UiText ThemeColorCard::labelOf(ThemeColorSlot slot) {
    switch (slot) {
    case ThemeColorSlot::primary:
        return {u"强调色", u"Accent"};
    case ThemeColorSlot::lightBackground:
    case ThemeColorSlot::darkBackground:
        return {u"页面背景", u"Page background"};
    default:
        return {u"菜单栏", u"Navigation bar"};
    }
}

// Runs on every change of the text, whether typed or set by code, and so makes the colour the
// user's own, even if it equals the airport's. A colour without contrast targets needs only to
// parse. While typed text is invalid, m_color keeps the last good colour, so the swatch and the
// sliders do not jump about during typing.
void ThemeColorCard::take() {
    m_isOwn = true;
    const std::optional<QColor> color = parseBrandColor(m_input->text());
    m_isValid = color && std::ranges::all_of(m_colors.contrastTargets, [&color](const QColor& text) {
                    return contrastRatio(text, *color) >= textContrast;
                });
    if (m_isValid)
        m_color = *color;
    m_input->setMessage(m_isValid ? UiText()
                        : color   ? UiText(u"与当前文字对比度不足", u"Not enough text contrast")
                                  : UiText(u"请输入 #RRGGBB 格式", u"Use #RRGGBB"),
                        !m_isValid);
    showState();
    Q_EMIT selected();
    Q_EMIT changed();
}

void ThemeColorCard::setColor(const QColor& color) {
    // Set before the text, because setText() leads through take() to the editor, which loads the
    // sliders from this colour. If the contrast is too low, take() does not store it, and without
    // this line the sliders would spring back to the last valid colour while being dragged.
    m_color = color;
    m_input->setText(colorText(color));
    // setText() clears the modified flag of a line edit, so it has to be set again afterwards.
    m_input->editor().setModified(true);
}

void ThemeColorCard::reset() {
    m_color = m_colors.airportColor;
    // If this changes the text, take() runs and marks the colour as the user's own. The flags
    // below must therefore be set after it. If the text stays the same, no signal comes, which is
    // why the state is shown and both signals are sent here as well.
    m_input->setText(colorText(m_color));
    m_isOwn = false;
    // The airport's colour is accepted without the contrast check, so a reset card never holds up
    // Apply.
    m_isValid = true;
    m_input->setMessage({});
    showState();
    Q_EMIT selected();
    Q_EMIT changed();
}

void ThemeColorCard::showState() {
    m_state->setText(m_isOwn ? UiText(u"本机覆盖", u"Local override")
                             : UiText(u"跟随机场", u"Airport default"));
    m_state->setColor(m_isOwn ? &AppPalette::accent : &AppPalette::textTertiary);
    m_reset->setEnabled(m_isOwn);
    // The swatch reads m_color only when its look is evaluated, so it has to be told to repaint.
    m_swatch->update();
}

void ThemeColorCard::setSelected(bool isSelected) {
    setLook([isSelected](const AppPalette& palette) {
        return Surface{.background = isSelected ? colorWithAlpha(palette.accent, 0.08) : palette.card,
                       .border = isSelected ? palette.accent : palette.border,
                       .radius = 14};
    });
}

void ThemeColorCard::mousePressEvent(QMouseEvent*) {
    Q_EMIT selected();
}

bool ThemeColorCard::eventFilter(QObject*, QEvent* event) {
    if (event->type() == QEvent::FocusIn)
        Q_EMIT selected();
    // The event is only watched: false lets the field handle its focus as usual.
    return false;
}

// --- All of them ---

ThemeColoursEditor::ThemeColoursEditor(const Slots& colors, std::function<void(Result)> close,
                                       QWidget* parent)
    : DialogSurface(parent)
    , m_close(std::move(close))
    , m_edited(new TextLabel(appTextTheme::titleSmall))
    , m_apply(new DialogButton({u"应用", u"Apply"}, true)) {
    setObjectName(QStringLiteral("personal_theme_colors"));
    setPreferredWidth(568);
    m_apply->setObjectName(QStringLiteral("personal_theme_color_apply"));
    for (std::size_t i = 0; i < m_cards.size(); ++i) {
        // The index serves both as the place in the array and as the number of the slot, so the
        // colours must come in the order of the enumeration.
        const auto slot = ThemeColorSlot(i);
        auto* card = new ThemeColorCard(slot, colors.at(i));
        m_cards.at(i) = card;
        connect(card, &ThemeColorCard::selected, this, [this, slot] { select(slot); });
        connect(card, &ThemeColorCard::changed, this, &ThemeColoursEditor::showSelected);
    }
    // The look of the previews reads the selected card, so there has to be one before they are
    // made.
    m_selected = m_cards.front();

    QVBoxLayout& column = content();
    column.setSpacing(8);
    column.addWidget(new TextLabel(appTextTheme::dialogTitle, {u"个人 RGB 配色", u"Personal RGB colors"}));
    Panel* preview = makePreview();
    preview->setObjectName(QStringLiteral("personal_theme_color_preview"));
    preview->setFixedHeight(52);
    column.addWidget(preview);
    const auto addGroup = [&](const UiText& title, std::initializer_list<ThemeColorSlot> slots) {
        column.addSpacing(8);
        column.addWidget(new TextLabel(appTextTheme::titleSmall, title));
        for (const ThemeColorSlot slot : slots)
            column.addWidget(m_cards.at(std::size_t(slot)));
    };
    using enum ThemeColorSlot;
    addGroup({u"通用", u"Shared"}, {primary});
    addGroup({u"浅色主题", u"Light theme"}, {lightBackground, lightNavigation});
    addGroup({u"深色主题", u"Dark theme"}, {darkBackground, darkNavigation});
    column.addSpacing(8);
    column.addWidget(makeSliders());
    auto* remark = new TextLabel(
        appTextTheme::bodySmall,
        {u"仅保存在此设备。单项重置会重新跟随机场；“全部恢复机场默认”会清除 5 项本机覆盖。",
         u"Saved on this device. Reset a field to follow the airport; reset all clears all five local "
         u"overrides."});
    remark->setMaximumLines(0);
    column.addWidget(remark);

    auto* resetAll = new DialogButton({u"全部恢复机场默认", u"Reset all"});
    resetAll->setObjectName(QStringLiteral("personal_theme_color_reset_all"));
    auto* cancel = new DialogButton(&AppLocalizations::cancel);
    setButtons({resetAll, cancel, m_apply});
    // Resetting all closes the dialog at once with an empty set of colours, which is saved like
    // any other. Cancel answers with no set at all, and nothing is saved.
    connect(resetAll, &QPushButton::clicked, this, [this] { finish(UserThemeColors()); });
    connect(cancel, &QPushButton::clicked, this, [this] { finish(std::nullopt); });
    connect(m_apply, &QPushButton::clicked, this, [this] {
        // Filled by position: the cards 0 to 4 must match the order of the fields in
        // UserThemeColors.
        finish(UserThemeColors{m_cards[0]->ownText(), m_cards[1]->ownText(), m_cards[2]->ownText(),
                               m_cards[3]->ownText(), m_cards[4]->ownText()});
    });
    // Comes last because it needs the cards, the sliders and the Apply button.
    select(primary);
}

Panel* ThemeColoursEditor::makePreview() {
    return new Panel(filledWith([this] { return m_selected->color(); }));
}

QWidget* ThemeColoursEditor::makeSliders() {
    auto* sliders = new QWidget;
    auto* column = new QVBoxLayout(sliders);
    column->setContentsMargins({});
    column->setSpacing(4);
    // In a low window the preview above is out of sight.
    Panel* preview = makePreview();
    preview->setFixedSize(32, 32);
    auto* heading = new QHBoxLayout;
    heading->setSpacing(10);
    heading->addWidget(preview);
    heading->addWidget(m_edited, 1);
    column->addLayout(heading);
    for (std::size_t i = 0; i < m_sliders.size(); ++i) {
        // One letter for each index: 0 gives "R", 1 gives "G", 2 gives "B".
        const QString letter = QStringLiteral("RGB").mid(qsizetype(i), 1);
        m_sliders.at(i) = new ValueSlider(letter, 0, 255);
        m_sliders.at(i)->setObjectName(QStringLiteral("personal_theme_color_slider_") + letter);
        connect(m_sliders.at(i), &ValueSlider::changed, this, &ThemeColoursEditor::slide);
        column->addWidget(m_sliders.at(i));
    }
    return sliders;
}

void ThemeColoursEditor::select(ThemeColorSlot slot) {
    m_selected = m_cards.at(std::size_t(slot));
    for (ThemeColorCard* card : m_cards)
        card->setSelected(card == m_selected);
    // Given as a function, so that both parts are put together in the language asked for, not in
    // that of the moment of selection.
    m_edited->setText([label = ThemeColorCard::labelOf(slot)](const AppLocalizations& strings) {
        return UiText(u"RGB 滑块正在编辑：", u"RGB sliders edit: ").in(strings) + label.in(strings);
    });
    showSelected();
}

void ThemeColoursEditor::showSelected() {
    const QColor& color = m_selected->color();
    m_sliders[0]->setValue(color.red());
    m_sliders[1]->setValue(color.green());
    m_sliders[2]->setValue(color.blue());
    update();
    // All cards count, not just the selected one: a bad dark background blocks Apply even while
    // the accent is being edited.
    m_apply->setEnabled(std::ranges::all_of(m_cards, &ThemeColorCard::isValid));
}

void ThemeColoursEditor::slide() {
    // Goes through the card, not straight to the previews, so that a slid colour is checked like a
    // typed one. Sliders at 255, 128 and 0 put "#FF8000" into the field.
    m_selected->setColor(QColor(m_sliders[0]->value(), m_sliders[1]->value(), m_sliders[2]->value()));
}

void ThemeColoursEditor::finish(const Result& result) {
    // Disabled before closing, so that a second click cannot give another answer.
    setEnabled(false);
    m_close(result);
}

// --- The way to it ---

static ThemeColoursEditor::Slots slotsOf(const BrandingStore& branding, const UserThemeColors& own) {
    BrandingStore airport;
    // A store of its own gets the brand and an empty second input, so that the palettes below show
    // the airport's colours, to which a reset returns, and not those already replaced by the user.
    airport.setInputs(branding.brand(), {});
    const auto paletteOf = [&airport](bool isLight) {
        return buildAppTheme(airport.schemeForBrightness(isLight), airport.gradientsForBrightness(isLight),
                             airport.backgroundForBrightness(isLight))
            .palette;
    };
    // Both palettes are needed whichever theme is on, as the dialog edits both.
    const AppPalette light = paletteOf(true), dark = paletteOf(false);
    // Fainter texts take a shade that can be read on the background.
    return {{{dark.accent, {}, own.primary},
             {light.canvas, {light.textPrimary}, own.lightBackground},
             {light.surface, {}, own.lightNavigation},
             {dark.canvas, {dark.textPrimary}, own.darkBackground},
             {dark.surface, {}, own.darkNavigation}}};
}

// The colours are taken by value because the dialog's lambda refers to them while the coroutine
// waits. The settings are held by reference and must outlive the task.
static Task<> edit(QPointer<const QWidget> page, SettingsService& settings,
                   ThemeColoursEditor::Slots colors) {
    using Result = ThemeColoursEditor::Result;
    const std::optional<Result> answer =
        co_await showAppDialog<Result>(page, [&colors](std::function<void(Result)> close) {
            return new ThemeColoursEditor(colors, std::move(close));
        });
    // Two ways of getting no colours: the dialog gave no answer, or its answer was Cancel. An
    // empty set from resetting all is neither and goes on to be saved.
    if (!answer || !*answer)
        co_return;
    std::exception_ptr failure;
    try {
        // A save that returns false is turned into an exception, so that both kinds of failure
        // reach the same message below.
        if (!co_await settings.setUserThemeColors(**answer))
            throw SystemError(QStringLiteral("Failed to persist personal theme colors"));
    } catch (const std::exception&) {
        failure = std::current_exception();
    }
    // The page may have been destroyed during the waits; then there is nowhere to show the
    // failure.
    if (failure && page)
        showFailure(page, failure, u"theme-colors-save",
                    {u"配色保存失败，请重试", u"Could not save colors. Try again."});
}

Task<> openThemeColoursEditor(QPointer<const QWidget> page, SettingsService& settings,
                              const BrandingStore& branding) {
    // The airport's colours are worked out before the coroutine starts, so it keeps no reference
    // to the branding.
    return edit(std::move(page), settings, slotsOf(branding, settings.current().themeColors));
}

} // namespace vossik

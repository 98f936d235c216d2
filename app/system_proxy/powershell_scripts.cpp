#include "system_proxy/powershell_scripts.h"

#include <QRegularExpression>

namespace vossik {

namespace {

const QString broadcast = QStringLiteral(R"cs(
  const int SETTING_CHANGE_TOTAL_BUDGET_MS = 1000;
  const int SETTING_CHANGE_PER_WINDOW_MS = 50;
  public delegate bool WindowCallback(IntPtr window, IntPtr parameter);
  [DllImport("user32.dll")]
  static extern bool EnumWindows(WindowCallback callback, IntPtr parameter);
  [DllImport("user32.dll", CharSet = CharSet.Unicode)]
  static extern IntPtr SendMessageTimeoutW(IntPtr window, uint message, IntPtr wParam, string lParam,
    uint flags, uint timeout, out IntPtr result);
  public static void BroadcastSettingChangeBounded() {
    Stopwatch watch = Stopwatch.StartNew();
    EnumWindows(delegate(IntPtr window, IntPtr parameter) {
      long remaining = SETTING_CHANGE_TOTAL_BUDGET_MS - watch.ElapsedMilliseconds;
      if (remaining <= 0) return false;
      IntPtr result;
      SendMessageTimeoutW(window, 0x1A, IntPtr.Zero,
        "Software\\Microsoft\\Windows\\CurrentVersion\\Internet Settings", 3,
        (uint)Math.Min(remaining, SETTING_CHANGE_PER_WINDOW_MS), out result);
      return true;
    }, IntPtr.Zero);
  }
)cs");

QString scriptWithClass(const QString& className, const QString& members) {
    return QStringLiteral("$signature = @'\n"
                          "using System;\n"
                          "using System.ComponentModel;\n"
                          "using System.Diagnostics;\n"
                          "using System.Runtime.InteropServices;\n"
                          "public static class %1 {%2%3}\n"
                          "'@\n"
                          "Add-Type -TypeDefinition $signature -ErrorAction SilentlyContinue | Out-Null;\n")
        .arg(className, broadcast, members);
}

const QString applyMembers = QStringLiteral(R"cs(
  public struct Option {
    public IntPtr code;
    public IntPtr value;
    public Option(int code, IntPtr value) { this.code = new IntPtr(code); this.value = value; }
  }
  public struct OptionList {
    public int size;
    public IntPtr connection;
    public int count;
    public int error;
    public IntPtr options;
  }
  [DllImport("wininet.dll", SetLastError = true)]
  static extern bool InternetSetOptionW(IntPtr handle, int option, IntPtr buffer, int length);
  static void NotifyProxyChanged() {
    InternetSetOptionW(IntPtr.Zero, 39, IntPtr.Zero, 0);
    InternetSetOptionW(IntPtr.Zero, 37, IntPtr.Zero, 0);
    BroadcastSettingChangeBounded();
    InternetSetOptionW(IntPtr.Zero, 39, IntPtr.Zero, 0);
    InternetSetOptionW(IntPtr.Zero, 37, IntPtr.Zero, 0);
  }
  public static void SetManualProxy(uint flags, string proxyServer, string proxyBypass, string autoUrl,
      string connection) {
    IntPtr server = Marshal.StringToHGlobalUni(proxyServer ?? "");
    IntPtr bypass = Marshal.StringToHGlobalUni(proxyBypass ?? "");
    IntPtr url = Marshal.StringToHGlobalUni(autoUrl ?? "");
    IntPtr name = String.IsNullOrEmpty(connection) ? IntPtr.Zero : Marshal.StringToHGlobalUni(connection);
    IntPtr number = new IntPtr((long)flags);
    Option[] options = new Option[] { new Option(1, number), new Option(10, number), new Option(2, server),
      new Option(3, bypass), new Option(4, url) };
    int size = Marshal.SizeOf(typeof(Option));
    IntPtr buffer = Marshal.AllocHGlobal(size * options.Length);
    OptionList list = new OptionList();
    list.size = Marshal.SizeOf(typeof(OptionList));
    list.connection = name;
    list.count = options.Length;
    list.options = buffer;
    IntPtr pointer = Marshal.AllocHGlobal(list.size);
    try {
      for (int i = 0; i < options.Length; i++)
        Marshal.StructureToPtr(options[i], new IntPtr(buffer.ToInt64() + i * size), false);
      Marshal.StructureToPtr(list, pointer, false);
      if (!InternetSetOptionW(IntPtr.Zero, 75, pointer, list.size)) {
        int code = Marshal.GetLastWin32Error();
        throw new Win32Exception(code,
          "InternetSetOption(INTERNET_OPTION_PER_CONNECTION_OPTION) failed (win32=" + code + ")");
      }
    } finally {
      foreach (IntPtr memory in new IntPtr[] { server, bypass, url, name, buffer, pointer })
        Marshal.FreeHGlobal(memory);
    }
    NotifyProxyChanged();
  }
)cs");

const QString refreshMembers = QStringLiteral(R"cs(
  [DllImport("wininet.dll", SetLastError = true)]
  public static extern bool InternetSetOption(IntPtr handle, int option, IntPtr buffer, int length);
)cs");

} // namespace

QString powershellLiteral(const QString& text) {
    // PowerShell takes the typographic quotation marks for the straight one.
    static const QRegularExpression quotes(QStringLiteral("(['\u2018\u2019\u201A\u201B])"));
    return u'\'' + QString(text).replace(quotes, QStringLiteral("\\1\\1")) + u'\'';
}

QString applyConnectionScript(const WinInetConnectionConfig& config) {
    const QString connection =
        config.connection ? powershellLiteral(*config.connection) : QStringLiteral("$null");
    const QStringList arguments{QString::number(config.flags), powershellLiteral(config.server),
                                powershellLiteral(config.bypass), powershellLiteral(config.autoUrl),
                                connection};
    return scriptWithClass(QStringLiteral("WinInetProxyConfig"), applyMembers) +
           QStringLiteral("[WinInetProxyConfig]::SetManualProxy(") + arguments.join(QStringLiteral(", ")) +
           QStringLiteral(");\n");
}

QString refreshSettingsScript() {
    const auto notify = [](int option) {
        return QStringLiteral(
                   "[WinInetProxyRefresh]::InternetSetOption([IntPtr]::Zero, %1, [IntPtr]::Zero, 0) | "
                   "Out-Null;\n")
            .arg(option);
    };
    return scriptWithClass(QStringLiteral("WinInetProxyRefresh"), refreshMembers) + notify(37) + notify(39) +
           QStringLiteral("[WinInetProxyRefresh]::BroadcastSettingChangeBounded();\n") + notify(39) +
           notify(37);
}

} // namespace vossik

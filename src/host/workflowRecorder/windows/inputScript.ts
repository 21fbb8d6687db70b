import { JSON_LINES_SOURCE } from "./jsonLinesSource.ts";

/**
 * Windows PowerShell compiles C# 5. The hooks are called for every input of the whole system, which waits for
 * them: they only note what happened and leave the rest to other threads. Which key it was goes no further
 * than its hook. Low-level hooks tell left and right modifiers apart (160 to 165).
 */
const HOOK_SOURCE = String.raw`
using System;
using System.ComponentModel;
using System.Diagnostics;
using System.Globalization;
using System.Runtime.InteropServices;
using System.Threading;
using System.Windows;
using System.Windows.Automation;

public static class CorvaneMouseHook {
  delegate IntPtr InputHook(int code, IntPtr message, IntPtr data);
  delegate void EventHook(IntPtr hook, uint kind, IntPtr window, int item, int child, uint thread, uint time);

  [DllImport("user32.dll", SetLastError = true)]
  static extern IntPtr SetWindowsHookEx(int kind, InputHook callback, IntPtr module, uint thread);
  [DllImport("user32.dll")]
  static extern bool UnhookWindowsHookEx(IntPtr hook);
  [DllImport("user32.dll")]
  static extern IntPtr CallNextHookEx(IntPtr hook, int code, IntPtr message, IntPtr data);
  [DllImport("user32.dll")]
  static extern IntPtr SetWinEventHook(uint lowest, uint highest, IntPtr module, EventHook callback, uint process, uint thread, uint flags);
  [DllImport("user32.dll")]
  static extern bool UnhookWinEvent(IntPtr hook);
  [DllImport("user32.dll")]
  static extern IntPtr GetForegroundWindow();
  [DllImport("user32.dll")]
  static extern uint GetWindowThreadProcessId(IntPtr window, out uint process);
  [DllImport("user32.dll")]
  static extern short GetAsyncKeyState(int key);
  [DllImport("user32.dll")]
  static extern int GetMessage(IntPtr message, IntPtr window, uint lowest, uint highest);
  [DllImport("user32.dll")]
  static extern IntPtr DispatchMessage(IntPtr message);
  [DllImport("user32.dll")]
  static extern bool PostThreadMessage(uint thread, uint message, IntPtr first, IntPtr second);
  [DllImport("kernel32.dll")]
  static extern uint GetCurrentThreadId();

  const int WH_KEYBOARD_LL = 13, WH_MOUSE_LL = 14;
  const int WM_KEYDOWN = 0x0100, WM_SYSKEYDOWN = 0x0104;
  const int WM_LBUTTONUP = 0x0202, WM_RBUTTONUP = 0x0205, WM_MBUTTONUP = 0x0208;
  const uint WM_QUIT = 0x0012, EVENT_SYSTEM_FOREGROUND = 3, WINEVENT_OUTOFCONTEXT = 0;

  // Kept here, or they would be collected while the system still calls them.
  static readonly InputHook Mouse = OnMouse;
  static readonly InputHook Keyboard = OnKey;
  static readonly EventHook Foreground = OnForeground;
  static readonly ManualResetEvent Installed = new ManualResetEvent(false);
  static readonly int[] Modifiers = { 16, 17, 18, 91, 92, 160, 161, 162, 163, 164, 165 };
  static volatile uint hookThread;
  static volatile bool failed;
  static volatile int error;
${JSON_LINES_SOURCE}

  public static void Start() {
    var thread = new Thread(Run);
    thread.IsBackground = true;
    thread.Name = "Corvane Workflow Mouse Hook";
    thread.Start();
    if (!Installed.WaitOne(5000)) throw new TimeoutException("HOOK_READY_TIMEOUT");
    if (failed) throw new Win32Exception(error);
  }

  public static void Stop() {
    if (hookThread != 0) PostThreadMessage(hookThread, WM_QUIT, IntPtr.Zero, IntPtr.Zero);
  }

  static IntPtr Install(int kind, InputHook callback) {
    var hook = SetWindowsHookEx(kind, callback, IntPtr.Zero, 0);
    var reason = Marshal.GetLastWin32Error();
    if (hook == IntPtr.Zero && !failed) {
      error = reason;
      failed = true;
    }
    return hook;
  }

  static void Run() {
    hookThread = GetCurrentThreadId();
    var mouse = Install(WH_MOUSE_LL, Mouse);
    var keyboard = Install(WH_KEYBOARD_LL, Keyboard);
    var foreground = SetWinEventHook(EVENT_SYSTEM_FOREGROUND, EVENT_SYSTEM_FOREGROUND, IntPtr.Zero, Foreground, 0, 0, WINEVENT_OUTOFCONTEXT);
    Installed.Set();
    if (!failed) {
      Write("{\"type\":\"ready\"}");
      ObserveWindow(GetForegroundWindow());
      var message = Marshal.AllocHGlobal(64);
      while (GetMessage(message, IntPtr.Zero, 0, 0) > 0) DispatchMessage(message);
    }
    if (foreground != IntPtr.Zero) UnhookWinEvent(foreground);
    if (keyboard != IntPtr.Zero) UnhookWindowsHookEx(keyboard);
    if (mouse != IntPtr.Zero) UnhookWindowsHookEx(mouse);
  }

  static IntPtr OnMouse(int code, IntPtr message, IntPtr data) {
    if (code >= 0) {
      var kind = message.ToInt32();
      var button = kind == WM_LBUTTONUP ? "left" : kind == WM_RBUTTONUP ? "right" : kind == WM_MBUTTONUP ? "middle" : null;
      if (button != null) {
        var x = Marshal.ReadInt32(data);
        var y = Marshal.ReadInt32(data, 4);
        var click = "\"type\":\"click\",\"button\":\"" + button + "\",\"x\":" + Number(x) + ",\"y\":" + Number(y);
        Observe(click, Owner(GetForegroundWindow()), () => AutomationElement.FromPoint(new Point(x, y)));
      }
    }
    return CallNextHookEx(IntPtr.Zero, code, message, data);
  }

  static IntPtr OnKey(int code, IntPtr message, IntPtr data) {
    if (code >= 0 && (message.ToInt32() == WM_KEYDOWN || message.ToInt32() == WM_SYSKEYDOWN)) {
      var key = Marshal.ReadInt32(data);
      if (Array.IndexOf(Modifiers, key) < 0) {
        var kind = Classify(key);
        var input = kind == "text"
          ? "\"type\":\"type\",\"inputKind\":\"text\",\"characterCount\":1"
          : "\"type\":\"key\",\"inputKind\":\"" + kind + "\",\"characterCount\":0";
        Observe(input, Owner(GetForegroundWindow()), () => AutomationElement.FocusedElement);
      }
    }
    return CallNextHookEx(IntPtr.Zero, code, message, data);
  }

  static string Classify(int key) {
    if (key == 13) return "enter";
    if (key == 9 || key == 27 || (key >= 33 && key <= 40)) return "navigation";
    return IsHeld(17) || IsHeld(18) || IsHeld(91) || IsHeld(92) ? "shortcut" : "text";
  }

  static bool IsHeld(int key) { return (GetAsyncKeyState(key) & 0x8000) != 0; }

  static void OnForeground(IntPtr hook, uint kind, IntPtr window, int item, int child, uint thread, uint time) {
    ObserveWindow(window);
  }

  static void ObserveWindow(IntPtr window) {
    if (window != IntPtr.Zero)
      Observe("\"type\":\"focus\"", Owner(window), () => AutomationElement.FromHandle(window));
  }

  static uint Owner(IntPtr window) {
    uint process = 0;
    if (window != IntPtr.Zero) GetWindowThreadProcessId(window, out process);
    return process;
  }

  static void Observe(string input, uint process, Func<AutomationElement> find) {
    ThreadPool.QueueUserWorkItem(delegate {
      var target = "";
      try { target = Describe(find(), process); } catch { }
      Write("{" + input + ",\"processId\":" + Number(process) + target + "}");
    });
  }

  static string Describe(AutomationElement element, uint process) {
    if (element == null) return "";
    var all = element.Current;
    var type = all.ControlType;
    var role = type == null ? "Unknown" : type.ProgrammaticName.Replace("ControlType.", "");
    var bounds = all.BoundingRectangle;
    return ",\"semanticTarget\":{\"provider\":\"windows-uia\",\"role\":" + Name(role)
      + ",\"name\":" + Name(all.IsPassword ? "密码输入框" : all.Name)
      + ",\"automationId\":" + Name(all.AutomationId)
      + ",\"className\":" + Name(all.ClassName)
      + ",\"application\":" + Name(Application(process))
      + ",\"windowTitle\":" + Name(WindowTitle(element))
      + ",\"bounds\":{\"x\":" + Number(bounds.X) + ",\"y\":" + Number(bounds.Y)
      + ",\"width\":" + Number(Math.Max(bounds.Width, 0)) + ",\"height\":" + Number(Math.Max(bounds.Height, 0))
      + "},\"capabilities\":[" + Capabilities(role) + "],\"sensitive\":" + (all.IsPassword ? "true" : "false")
      + ",\"confidence\":0.92}";
  }

  static string Name(string value) { return Text(value, 500); }

  // Elements without a place have infinite bounds, which JSON has no number for.
  static string Number(double value) {
    return Math.Round(Math.Max(-1e10, Math.Min(value, 1e10))).ToString("0", CultureInfo.InvariantCulture);
  }

  static string Capabilities(string role) {
    switch (role) {
      case "Button": case "Hyperlink": case "MenuItem": case "TabItem": return "\"invoke\"";
      case "Edit": case "Document": return "\"focus\",\"type\"";
      case "ComboBox": case "ListItem": case "RadioButton": case "CheckBox": return "\"select\"";
      default: return "\"focus\"";
    }
  }

  static string Application(uint process) {
    try {
      using (var owner = Process.GetProcessById((int)process)) return owner.ProcessName;
    } catch { return ""; }
  }

  static string WindowTitle(AutomationElement element) {
    try {
      for (var level = 0; level < 16 && element != null; level++) {
        if (element.Current.ControlType == ControlType.Window) return element.Current.Name;
        element = TreeWalker.ControlViewWalker.GetParent(element);
      }
    } catch { }
    return "";
  }
}`;

/** Writes a JSON line for each click, key press and change of window in any application. */
export const mouseHookScript = (): string => String.raw`$ErrorActionPreference = 'Stop'
[Console]::OutputEncoding = New-Object System.Text.UTF8Encoding $false
$source = @'${HOOK_SOURCE}
'@
Add-Type -AssemblyName @('UIAutomationClient', 'UIAutomationTypes', 'WindowsBase')
$references = @(
  [System.Windows.Automation.AutomationElement].Assembly.Location
  [System.Windows.Automation.ControlType].Assembly.Location
  [System.Windows.Point].Assembly.Location
)
Add-Type -TypeDefinition $source -ReferencedAssemblies $references -IgnoreWarnings
[CorvaneMouseHook]::Start()
[void][Console]::In.ReadLine()
[CorvaneMouseHook]::Stop()
Start-Sleep -Milliseconds 100
`;

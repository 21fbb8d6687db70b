/** C# members that write texts into JSON and whole lines to the output, from any thread. */
export const JSON_LINES_SOURCE = String.raw`
  static readonly object Gate = new object();

  static void Write(string line) {
    // The program ends with its reader.
    try { lock (Gate) Console.Out.WriteLine(line); } catch { }
  }

  static string Text(string value, int maximum) {
    value = value ?? "";
    if (value.Length > maximum) value = value.Substring(0, maximum);
    value = value.Replace("\\", "\\\\").Replace("\"", "\\\"");
    return "\"" + value.Replace('\r', ' ').Replace('\n', ' ').Replace('\t', ' ') + "\"";
  }`;

import { powerShellLiteral } from "../../processes/powerShell.ts";
import { JSON_LINES_SOURCE } from "./jsonLinesSource.ts";

const LANGUAGE_PATTERN = /^[A-Za-z]{2,3}(?:-[A-Za-z0-9]{2,8})?$/;
const DEFAULT_CULTURES: ReadonlyMap<string, readonly string[]> = new Map([
  ["en", ["en-US"]],
  ["ja", ["ja-JP"]],
  ["ko", ["ko-KR"]],
  ["zh", ["zh-CN", "zh-TW"]],
]);

export function requireLanguage(value: string): string {
  const language = value.trim();
  if (!LANGUAGE_PATTERN.test(language)) throw new Error("WORKFLOW_RECORDER_SPEECH_LANGUAGE_INVALID");
  return language;
}

/** The cultures whose recognizer would do, the best first. */
export function windowsSpeechLanguageCandidates(value: string): string[] {
  const language = requireLanguage(value);
  const [base = ""] = language.toLowerCase().split("-");
  return [...new Set([language, ...(DEFAULT_CULTURES.get(base) ?? [])])];
}

/** Prints the culture of the first candidate that a recognizer is installed for. */
export const availabilityScript = (candidates: readonly string[]): string =>
  [
    "$ErrorActionPreference = 'Stop'",
    "Add-Type -AssemblyName System.Speech",
    `$candidates = @(${candidates.map(powerShellLiteral).join(", ")})`,
    "$installed = [System.Speech.Recognition.SpeechRecognitionEngine]::InstalledRecognizers()",
    "$cultures = @($candidates | ForEach-Object { $candidate = $_; $installed | Where-Object { $_.Culture.Name -eq $candidate } | Select-Object -First 1 } | ForEach-Object { $_.Culture.Name })",
    "if ($cultures.Count -gt 0) { [Console]::Out.Write($cultures[0]) }",
  ].join("; ");

/** Windows PowerShell compiles C# 5. The last words before a stop still give a result. */
const SPEECH_SOURCE = String.raw`
using System;
using System.Globalization;
using System.Speech.Recognition;
using System.Threading;

public static class CorvaneSpeech {
  static readonly ManualResetEvent Completed = new ManualResetEvent(false);
  static SpeechRecognitionEngine engine;
  static volatile bool stopping;
${JSON_LINES_SOURCE}

  public static void Start(string culture) {
    engine = new SpeechRecognitionEngine(new CultureInfo(culture));
    engine.LoadGrammar(new DictationGrammar());
    engine.SetInputToDefaultAudioDevice();
    engine.SpeechHypothesized += (sender, heard) =>
      Write("{\"type\":\"partial\",\"text\":" + Text(heard.Result.Text, 7000) + "}");
    engine.SpeechRecognized += (sender, heard) =>
      Write("{\"type\":\"result\",\"text\":" + Text(heard.Result.Text, 7000) + ",\"confidence\":"
        + heard.Result.Confidence.ToString("0.###", CultureInfo.InvariantCulture) + "}");
    engine.RecognizeCompleted += (sender, completed) => {
      if (!stopping) Write("{\"type\":\"error\",\"code\":\"WORKFLOW_RECORDER_SPEECH_INPUT_LOST\"}");
      Completed.Set();
    };
    engine.RecognizeAsync(RecognizeMode.Multiple);
    Write("{\"type\":\"ready\"}");
  }

  public static void Stop() {
    stopping = true;
    engine.RecognizeAsyncStop();
    Completed.WaitOne(2000);
  }
}`;

/** Writes a JSON line for what is heard on the default microphone. */
export const recognitionScript = (culture: string): string => String.raw`$ErrorActionPreference = 'Stop'
[Console]::OutputEncoding = New-Object System.Text.UTF8Encoding $false
$source = @'${SPEECH_SOURCE}
'@
Add-Type -AssemblyName System.Speech
$references = [System.Speech.Recognition.SpeechRecognitionEngine].Assembly.Location
Add-Type -TypeDefinition $source -ReferencedAssemblies $references -IgnoreWarnings
[CorvaneSpeech]::Start(${powerShellLiteral(culture)})
[void][Console]::In.ReadLine()
[CorvaneSpeech]::Stop()
exit 0
`;

import { execFile } from "node:child_process";
import { homedir, tmpdir } from "node:os";
import { windowsPowerShell } from "@corvane/node/systemPrograms.ts";

/**
 * The system's key stores, reached through the system's own script hosts. A script reads an order as one line of JSON
 * and prints base64: of the public key's point, or of a signature.
 */

const TIMEOUT_MS = 12_000;

export interface KeyOrder {
  readonly operation: "probe" | "loadOrCreate" | "sign";
  readonly keyReference: string;
  /** In base64, as no console changes it. */
  readonly payload: string;
}

export interface KeyStore {
  /** Whether the process is the signed application that the manifest names. */
  readonly isTrusted: (pid: number, callerTrust: Readonly<Record<string, string>>) => Promise<boolean>;
  readonly run: (order: KeyOrder) => Promise<Buffer>;
  readonly signatureFormat: "der" | "ieee-p1363";
}

function runProgram(
  program: string,
  words: readonly string[],
  input = "",
  env: Readonly<Record<string, string>> = {},
): Promise<string> {
  return new Promise((resolve, reject) => {
    const options = { env, timeout: TIMEOUT_MS, windowsHide: true };
    const child = execFile(program, words, options, (failure, output) =>
      failure ? reject(new Error("RUNTIME_IDENTITY_NATIVE_KEY_STORE_FAILED")) : resolve(output.trim()),
    );
    child.stdin?.on("error", () => undefined).end(input);
  });
}

const MACOS_SCRIPT = `
ObjC.import("Foundation");
ObjC.import("Security");
const named = (name) => ObjC.castRefToObject($[name]);
function dictionary(entries) {
  const result = $.NSMutableDictionary.dictionary;
  for (const [key, value] of Object.entries(entries)) result.setObjectForKey(value, named(key));
  return result;
}
function findKey(reference) {
  const found = Ref();
  const query = dictionary({
    kSecClass: named("kSecClassKey"),
    kSecAttrKeyClass: named("kSecAttrKeyClassPrivate"),
    kSecAttrLabel: $(reference),
    kSecReturnRef: $.NSNumber.numberWithBool(true),
  });
  return $.SecItemCopyMatching(ObjC.castObjectToRef(query), found) === 0 ? found[0] : undefined;
}
function createKey(reference) {
  const stored = dictionary({
    kSecAttrIsPermanent: $.NSNumber.numberWithBool(true),
    kSecAttrIsExtractable: $.NSNumber.numberWithBool(false),
    kSecAttrLabel: $(reference),
  });
  const key = dictionary({
    kSecAttrKeyType: named("kSecAttrKeyTypeECSECPrimeRandom"),
    kSecAttrKeySizeInBits: $.NSNumber.numberWithInt(256),
    kSecPrivateKeyAttrs: stored,
  });
  $.SecKeyCreateRandomKey(ObjC.castObjectToRef(key), null);
  return findKey(reference);
}
function run() {
  const input = $.NSFileHandle.fileHandleWithStandardInput.readDataToEndOfFile;
  const text = $.NSString.alloc.initWithDataEncoding(input, $.NSUTF8StringEncoding).js;
  const { operation, keyReference, payload } = JSON.parse(text);
  if (operation === "probe") return "";
  const key = findKey(keyReference) || (operation === "loadOrCreate" && createKey(keyReference));
  if (!key) throw new Error("no key");
  const data = $.NSData.alloc.initWithBase64EncodedStringOptions(payload, 0);
  const result = operation === "sign"
    ? $.SecKeyCreateSignature(key, $.kSecKeyAlgorithmECDSASignatureMessageX962SHA256, ObjC.castObjectToRef(data), null)
    : $.SecKeyCopyExternalRepresentation($.SecKeyCopyPublicKey(key), null);
  return ObjC.castRefToObject(result).base64EncodedStringWithOptions(0).js;
}`;

const macos: KeyStore = {
  signatureFormat: "der",
  isTrusted: (pid, { teamIdentifier, parentApplicationIdentifier }) => {
    const requirement = `anchor apple generic and identifier "${parentApplicationIdentifier}" and certificate leaf[subject.OU] = "${teamIdentifier}"`;
    return runProgram("/usr/bin/codesign", ["--verify", `-R=${requirement}`, `+${pid}`]).then(
      () => true,
      () => false,
    );
  },
  run: async (order) => {
    const words = ["-l", "JavaScript", "-e", MACOS_SCRIPT];
    const output = await runProgram("/usr/bin/osascript", words, JSON.stringify(order), { HOME: homedir() });
    return Buffer.from(output, "base64");
  },
};

const WINDOWS_SCRIPT = `
$ErrorActionPreference = 'Stop'
$order = [Console]::In.ReadToEnd() | ConvertFrom-Json
if ($order.operation -eq 'probe') { exit }
$provider = [Security.Cryptography.CngProvider]::MicrosoftSoftwareKeyStorageProvider
if ([Security.Cryptography.CngKey]::Exists($order.keyReference, $provider)) {
  $key = [Security.Cryptography.CngKey]::Open($order.keyReference, $provider)
} elseif ($order.operation -eq 'loadOrCreate') {
  $wanted = New-Object Security.Cryptography.CngKeyCreationParameters
  $wanted.Provider = $provider
  $wanted.ExportPolicy = [Security.Cryptography.CngExportPolicies]::None
  $wanted.KeyUsage = [Security.Cryptography.CngKeyUsages]::Signing
  $key = [Security.Cryptography.CngKey]::Create([Security.Cryptography.CngAlgorithm]::ECDsaP256, $order.keyReference, $wanted)
} else { throw 'no key' }
if ($order.operation -eq 'sign') {
  $signer = New-Object Security.Cryptography.ECDsaCng $key
  $signer.HashAlgorithm = [Security.Cryptography.CngAlgorithm]::Sha256
  $result = $signer.SignData([Convert]::FromBase64String($order.payload))
} else {
  $blob = $key.Export([Security.Cryptography.CngKeyBlobFormat]::EccPublicBlob)
  $result = [byte[]](,4 + $blob[8..71])
}
[Convert]::ToBase64String($result)`;

const WINDOWS_TRUST_SCRIPT = `
$ErrorActionPreference = 'Stop'
$order = [Console]::In.ReadToEnd() | ConvertFrom-Json
$path = (Get-Process -Id $order.pid).Path
$signature = Get-AuthenticodeSignature -LiteralPath $path
$digest = [Security.Cryptography.SHA256]::Create().ComputeHash($signature.SignerCertificate.RawData)
$text = [BitConverter]::ToString($digest).Replace('-', '')
$isTrusted = $signature.Status -eq 'Valid' -and $text -eq $order.publisherCertificateSha256
if (-not ($isTrusted -and (Split-Path $path -Leaf) -eq $order.parentExecutableName)) { exit 1 }`;

/** The command gets no environment, without which PowerShell does not start. */
function runPowerShell(script: string, order: object): Promise<string> {
  const SystemRoot = process.env["SystemRoot"] ?? "C:\\Windows";
  const env = { SystemRoot, USERPROFILE: homedir(), TEMP: tmpdir() };
  const encoded = Buffer.from(script, "utf16le").toString("base64");
  const words = ["-NoLogo", "-NoProfile", "-NonInteractive", "-EncodedCommand", encoded];
  return runProgram(windowsPowerShell(env), words, JSON.stringify(order), env);
}

const windows: KeyStore = {
  signatureFormat: "ieee-p1363",
  isTrusted: (pid, callerTrust) =>
    runPowerShell(WINDOWS_TRUST_SCRIPT, { ...callerTrust, pid }).then(
      () => true,
      () => false,
    ),
  run: async (order) => Buffer.from(await runPowerShell(WINDOWS_SCRIPT, order), "base64"),
};

/** Only that of the system on which this runs. */
export function systemKeyStore(platform: "macos" | "windows"): KeyStore | undefined {
  if (platform === "macos") return process.platform === "darwin" ? macos : undefined;
  return process.platform === "win32" ? windows : undefined;
}

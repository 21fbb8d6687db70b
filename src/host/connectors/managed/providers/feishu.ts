/*
 * Installs a command-line tool from a pinned release archive, signs a user in with it and runs it
 * for later calls. The install puts the binary in place, saves its digest and a profile name,
 * configures that profile if needed, logs in unless a verified user is found, and connects last.
 * Later calls read the profile from the saved state, so they depend on what the install stored.
 * Agents get a skill that points them to the wrapper.
 */
import { chmod } from "node:fs/promises";
import path from "node:path";
import { parseJson, valueAt } from "@corvane/client-sdk/validation/values.ts";
import { writeFileAtomically } from "../../../files/atomicWrite.ts";
import { sha256, sha256Bytes } from "../../../files/digests.ts";
import { readTextIfPresent } from "../../../files/readText.ts";
import { AUTH_REQUIRED, fail, HOST_REQUIRED, INSTALL_INTEGRITY } from "../codes.ts";
import type { ManagedInstallTask } from "../installTask.ts";
import { download, executableName, extractArchive, listArchive, stagingDirectory } from "../packages.ts";
import {
  connectedSkill,
  translatorOf,
  wrapperCommandLine,
  type Connected,
  type ProviderContext,
  type Verified,
} from "../provider.ts";
import { LARK_VERSION, larkArchiveName, larkArchiveUrl, readRelease } from "../release.ts";
import { hasDigest, verifyFile } from "../state.ts";
import { parseFeishuSkillDiscovery } from "./feishuSkills.ts";

const MAX_ARCHIVE_BYTES = 50 * 1024 * 1024;
/**
 * Fifteen minutes, for the two commands that wait for the user in a browser.
 */
const USER_TIMEOUT_MS = 900_000;
/**
 * Anchored at both ends and without a slash, so an entry in a folder or with ../ doesn't match:
 * lark-cli.exe and README.md pass, bin/lark-cli doesn't.
 */
const ARCHIVE_ENTRY = /^(?:lark-cli(?:\.exe)?|LICENSE|(?:README|CHANGELOG)(?:\.md)?)$/;
const VERIFY_STATUS = ["auth", "status", "--verify", "--json"];
/** Not the tool's recommended set, which is every business domain. */
const LOGIN = ["auth", "login", "--domain", "calendar,docs,task", "--json"];

/**
 * The install passes empty text when the status command failed, and counts on a false result for
 * it.
 */
function isVerifiedFeishuUserStatus(text: string): boolean {
  const status = parseJson(text);
  return valueAt(status, "identity") === "user" && valueAt(status, "verified") === true;
}

/**
 * Returns early, without a download, if the receipt names the expected archive digest and the
 * binary on disk still has the digest recorded beside it. A new pinned digest, an altered binary
 * or an unreadable receipt leads to a fresh download.
 */
async function installLarkBinary(context: ProviderContext, task: ManagedInstallTask): Promise<string> {
  const { platformKey } = context;
  const { repository, assets } = (await readRelease(context.resources)).lark;
  const expected = assets[platformKey] ?? fail(HOST_REQUIRED);
  const target = path.join(task.files.directory, `v${LARK_VERSION}`);
  const executable = path.join(target, executableName(context, "lark-cli"));
  const receiptFile = path.join(target, "installed.json");
  const receipt = parseJson((await readTextIfPresent(receiptFile).catch(() => "")) ?? "");
  if (valueAt(receipt, "archive") === expected && (await hasDigest(executable, valueAt(receipt, "binary"))))
    return executable;

  // Disposed of when the function ends, also when a later step throws.
  await using staging = await stagingDirectory(task);
  const archive = path.join(staging.path, larkArchiveName(platformKey));
  const url = larkArchiveUrl(repository, platformKey);
  const pinned = { url, sha256: expected, maxBytes: MAX_ARCHIVE_BYTES, redirect: "follow" } as const;
  await download(context, task, pinned, archive);
  // The names are checked before extraction, so one unexpected entry stops the install while the
  // target is still untouched.
  if (!(await listArchive(task, archive)).every((entry) => ARCHIVE_ENTRY.test(entry)))
    fail(INSTALL_INTEGRITY);
  await extractArchive(task, archive, target);
  await chmod(executable, 0o700);
  const binary = await sha256(executable);
  // Written last, with the digest of the extracted binary, so that an install cut short before
  // this isn't taken for a finished one.
  await writeFileAtomically(receiptFile, JSON.stringify({ archive: expected, binary }));
  return executable;
}

/** Feishu and Lark, through the vendor's command-line tool. Agents get it as a skill. */
export function feishuProvider(context: ProviderContext) {
  // A state without a profile counts as not signed in, and the tool isn't started.
  const runTool = ({ executable, state }: Verified, args: readonly string[]) =>
    context.run(executable, ["--profile", state.profile ?? fail(AUTH_REQUIRED), ...args]);

  return {
    async install(task: ManagedInstallTask): Promise<void> {
      // Derived from the connection's directory, so a repeated install there gets the same profile
      // and can find its earlier token, while another directory gets another name.
      const profile = `cvn-${sha256Bytes(task.files.directory).slice(0, 24)}`;
      const executable = await installLarkBinary(context, task);
      await task.save({ state: "verifying", executable, profile, sha256: await sha256(executable) });
      const inProfile = (args: readonly string[]) => ["--profile", profile, ...args];
      const readStatus = () => task.run(executable, inProfile(VERIFY_STATUS));
      const withUser = { timeoutMs: USER_TIMEOUT_MS, onUrl: (url: string) => task.presentAuthorization(url) };

      // A status call that fails, for instance at its limit of 15 seconds, yields empty text and
      // so counts as not configured.
      const configuration = await task
        .run(executable, inProfile(["auth", "status", "--json"]), { timeoutMs: 15_000 })
        .catch(() => "");
      if (!configuration.trim() || configuration.includes('"not_configured"')) {
        const language = task.owner.locale === "zh-CN" ? "zh" : "en";
        const init = ["config", "init", "--new", "--name", profile, "--brand", "feishu", "--lang", language];
        await task.run(executable, init, withUser);
      }
      // A token from an earlier attempt may still be valid.
      if (!isVerifiedFeishuUserStatus(await readStatus().catch(() => ""))) {
        await task.run(executable, inProfile(LOGIN), withUser);
        // There is no catch here, unlike in the check before the login: no further step could mend
        // a failure now, so the command's own error ends the install.
        if (!isVerifiedFeishuUserStatus(await readStatus())) fail(AUTH_REQUIRED);
      }
      // Reached only with a verified user, whether from an earlier token or from the login above.
      await task.connect();
      await task.closeAuthorization();
    },

    async checkAuthorization(use: Verified): Promise<void> {
      if (!isVerifiedFeishuUserStatus(await runTool(use, VERIFY_STATUS))) fail(AUTH_REQUIRED);
    },

    async skill(use: Verified) {
      const t = translatorOf(use.owner);
      return connectedSkill("feishu-cli", use, [
        t("connectors.managed.skillIntro"),
        wrapperCommandLine(context.nodeExecutable, use.connection.files.wrapper),
        t("connectors.managed.skillRules"),
      ]);
    },

    discover: async (use: Verified) =>
      parseFeishuSkillDiscovery(await runTool(use, ["skills", "list", "--json"]), use.owner.locale),

    async signOut(use: Connected): Promise<void> {
      const { state } = use;
      // Without both values there is no profile to log out of. Connected carries no checked
      // executable, so verifyFile supplies one before the tool runs.
      if (state.executable && state.profile)
        await runTool({ ...use, executable: await verifyFile(state) }, ["auth", "logout"]);
    },
  };
}

/** Stands in for the Zsxq command-line tool, with one account and its notes. */
import { spawn } from "node:child_process";
import { once } from "node:events";
import { existsSync, rmSync } from "node:fs";
import path from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import { ZSXQ_OAUTH_URL } from "@corvane/client-sdk/connectors/authorizationUrls.ts";
import {
  addItem,
  askForConsent,
  listItems,
  optionOf,
  print,
  readJson,
  respond,
  writeJson,
} from "./standIn.ts";

const SERVICE = "Zsxq";
const USAGE = "user +info | note +list | note +create --text TEXT";
const LOGIN_SECONDS = 600;

const args = process.argv.slice(2);
const command = args.slice(0, 2).join(" ");
const inProfile = (name: string) => path.join(process.env["ZSXQ_CLI_CONFIG_DIR"] ?? "", name);
const pendingFile = inProfile("device_auth_pending.json");
/**
 * Undefined without a config file or with an empty user list; both count as signed out.
 */
const activeUserId = () =>
  readJson<{ users: { userId: string }[] }>(inProfile("config.json"), { users: [] }).users[0]?.userId;

/** A login returns at once, so its consent page needs a process of its own. */
async function beginLogin(): Promise<void> {
  // The child is told to watch this command's parent, since this command itself ends as soon as
  // the page is up.
  const site = spawn(process.execPath, [import.meta.filename, "auth", "site", String(process.ppid)], {
    detached: true,
    stdio: ["ignore", "pipe", "ignore"],
  });
  // The child prints after it has stored the pending login, so a following `auth status` finds
  // that file and waits. The explicit exit is needed because the child and its pipe would
  // otherwise keep this process alive.
  await once(site.stdout.resume(), "data");
  process.exit();
}

/** Ends with the answer, the code's expiry, a disconnect or the desktop. */
async function serveLogin(desktopPid: number): Promise<void> {
  // In whole seconds, as the pending file stores it; the timer below multiplies by 1000 to compare
  // it with `Date.now()`.
  const expiresAt = Math.floor(Date.now() / 1000) + LOGIN_SECONDS;
  const isAllowed = await askForConsent(SERVICE, (code) => {
    writeJson(pendingFile, {
      base_url: ZSXQ_OAUTH_URL,
      verification_uri_complete: `https://wx.zsxq.com/device?code=${code}`,
      user_code: code,
      expires_at: expiresAt,
    });
    console.log("ready");
    // Unreferenced, so that the timer does not hold the process once the answer has closed the
    // server.
    setInterval(() => {
      // Throws once the desktop is gone.
      process.kill(desktopPid, 0);
      // False when the file is gone or holds the code of a newer login; this page has then served
      // its purpose.
      const isPending = readJson(pendingFile, { user_code: "" }).user_code === code;
      if (!isPending || Date.now() > expiresAt * 1000) process.exit();
    }, 200).unref();
  });
  // Stored before the pending file is removed: `auth status` waits for that removal and then reads
  // the config, so the other order could report an allowed login as signed out.
  if (isAllowed) writeJson(inProfile("config.json"), { users: [{ userId: "1000001" }] });
  rmSync(pendingFile, { force: true });
}

function useAccount(): object {
  const userId = activeUserId();
  if (!userId) return { error: "Not signed in." };
  if (command === "user +info") return { user: { user_id: userId, name: "Sample user" } };
  if (command === "note +list") return listItems(inProfile("notes.json"));
  if (command === "note +create") return addItem(inProfile("notes.json"), optionOf(args, "--text"));
  return args.includes("--help") ? { usage: USAGE } : { error: "Unknown command.", usage: USAGE };
}

switch (command) {
  case "auth login":
    await beginLogin();
    break;
  case "auth site":
    await serveLogin(Number(args[2]));
    break;
  case "auth status":
    while (existsSync(pendingFile)) await delay(50);
    print({ ok: true, data: { loggedIn: activeUserId() !== undefined, userId: activeUserId() } });
    break;
  default:
    respond(SERVICE, useAccount());
}

/** Stands in for the Feishu/Lark command-line tool, with a task list as its only business domain. */
import path from "node:path";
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

const SERVICE = "Feishu";
const USAGE = "task list | task create --summary TEXT";

const given = process.argv.slice(2);
const name = optionOf(given, "--profile") ?? optionOf(given, "--name");
/**
 * Skips the option pairs before the command: `--profile work --as user task list` drops four words
 * and leaves `task list`, and `--profile` alone drops two. So `--as` counts on `--profile` coming
 * along, and `--name` has to stand after the command.
 */
const [group, action] = given.slice(optionOf(given, "--as") ? 4 : optionOf(given, "--profile") ? 2 : 0);
const profileFile = path.join(import.meta.dirname, `${name}.json`);
const tasksFile = path.join(import.meta.dirname, `${name}.tasks.json`);
/**
 * Undefined means that there is no file yet, which `auth status` reports as not configured rather
 * than as signed out.
 */
const profile = readJson<{ isSignedIn: boolean } | undefined>(profileFile, undefined);

async function logIn(): Promise<void> {
  const isSignedIn = await askForConsent(SERVICE, (code) =>
    print({ verification_uri_complete: `https://accounts.feishu.cn/oauth/device?user_code=${code}` }),
  );
  // A refusal is stored too, so it also ends an earlier sign-in.
  writeJson(profileFile, { isSignedIn });
  if (!isSignedIn) process.exitCode = 1;
}

function useTasks(): object {
  if (!profile?.isSignedIn) return { error: "Not signed in." };
  if (group === "task" && action === "list") return listItems(tasksFile);
  if (group === "task" && action === "create") return addItem(tasksFile, optionOf(given, "--summary"));
  return given.includes("--help") ? { usage: USAGE } : { error: "Unknown command.", usage: USAGE };
}

switch (`${group} ${action}`) {
  // Both leave a signed-out profile. The tasks file is not touched, so the list is there again
  // after the next login.
  case "config init":
  case "auth logout":
    writeJson(profileFile, { isSignedIn: false });
    break;
  case "auth status":
    print(profile ? { identity: "user", verified: profile.isSignedIn } : { status: "not_configured" });
    break;
  case "auth login":
    await logIn();
    break;
  case "skills list": {
    const description = "A stand-in's task list, kept on this computer.";
    respond(SERVICE, { skills: [{ name: "lark-task", description, metadata: { cliHelp: USAGE } }] });
    break;
  }
  default:
    respond(SERVICE, useTasks());
}

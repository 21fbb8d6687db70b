/** Stands in for the WeCom command-line tool, with a to-do list as its only service. */
import { existsSync } from "node:fs";
import path from "node:path";
import { addItem, askForConsent, listItems, optionOf, print, respond, writeJson } from "./standIn.ts";

const SERVICE = "WeCom";
const METHODS = [
  {
    name: "todo.list",
    description: "Lists a stand-in's to-dos, which are kept on this computer.",
    request: { type: "object" },
  },
  {
    name: "todo.create",
    description: "Adds a to-do to a stand-in's list on this computer.",
    request: { $ref: "NewTodo" },
  },
];
const SCHEMAS = {
  NewTodo: { type: "object", properties: { title: { $ref: "Title" } }, required: ["title"] },
  Title: { type: "string" },
};

const args = process.argv.slice(2);
const command = args.slice(0, 2).join(" ");
/**
 * Without the variable the name stays relative, so the files are looked for in the working
 * directory.
 */
const inProfile = (name: string) => path.join(process.env["WECOM_CLI_CONFIG_DIR"] ?? "", name);
/**
 * The file's existence is what counts; its content is not read. This is checked once at the start,
 * so an `auth init` takes effect from the next command on.
 */
const isAuthorized = existsSync(inProfile("credentials.enc"));

function useTodos(): object {
  if (!isAuthorized) return { error: "Not authorized." };
  // Without `--json` the title is undefined. Listing ignores it, and `addItem` answers a missing
  // title with an error.
  const { title } = JSON.parse(optionOf(args, "--json") ?? "{}") as { title?: unknown };
  if (command === "todo list") return listItems(inProfile("todos.json"));
  if (command === "todo create") return addItem(inProfile("todos.json"), title);
  return { error: "Unknown command. Try: schema list" };
}

async function authorize(): Promise<void> {
  const isAllowed = await askForConsent(SERVICE, (code) =>
    console.error(`Open https://work.weixin.qq.com/ai/qc/gen?scode=${code}&source=wecom_cli_external`),
  );
  // A refusal sets the exit status and leaves the credentials of an earlier login in place.
  if (isAllowed) writeJson(inProfile("credentials.enc"), {});
  else process.exitCode = 1;
}

switch (command) {
  case "auth show":
    console.log(isAuthorized ? "authorized" : "unauthorized");
    break;
  case "auth init":
    await authorize();
    break;
  case "schema list":
    print([{ name: "todo", methods: METHODS }]);
    break;
  case "schema get":
    print({
      method: args[2],
      request: METHODS.find(({ name }) => name === args[2])?.request,
      schemas: SCHEMAS,
    });
    break;
  default:
    respond(SERVICE, useTodos());
}

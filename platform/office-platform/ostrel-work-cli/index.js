#!/usr/bin/env node
// The command-line tool of the office platform Kelt. It builds addresses and requests and sends nothing:
// whoever holds the login does that.

const VERSION = "1.2.0";

const USAGE = `ostrel-work-cli --version
ostrel-work-cli authorization-url --origin <address> [--path <path>]
ostrel-work-cli request <command>   prints the request as JSON
  user whoami
  todo list [--title <text>] [--page <number>]
  todo show <id>
  todo log <id> [--page <number>]
  todo comment <id> --text <text>
  workflow show <id>`;

/** @returns {never} */
function fail(/** @type {string} */ message) {
  // Goes to stderr, so that a caller who reads stdout does not take it for a result.
  console.error(message);
  process.exit(1);
}

/** @param {readonly string[]} args */
function read(args) {
  /** @type {string[]} */
  const values = [];
  /** @type {Record<string, string>} */
  const options = {};
  for (let index = 0; index < args.length; index += 1) {
    const argument = args[index] ?? "";
    if (argument.startsWith("--")) options[argument.slice(2)] = args[(index += 1)] ?? fail(USAGE);
    else values.push(argument);
  }
  return { values, options };
}

function authorizationUrl(/** @type {Record<string, string>} */ { origin = "", path = "" }) {
  // canParse comes first because new URL would throw on bad input.
  if (!URL.canParse(origin) || !/^https?:$/.test(new URL(origin).protocol))
    fail("--origin is no address of a site.");
  // Only the site part of --origin counts; a path in it is dropped. One trailing slash of --path
  // is removed, so /sso/ leads to /sso/oauth/authorize.
  return new URL(`${path.replace(/\/$/, "")}/oauth/authorize`, new URL(origin).origin).href;
}

/** @param {readonly string[]} values @param {Record<string, string>} options */
function requestOf([topic, verb, id], { title = "", page = "1", text = "" }) {
  const current = Number(page);
  const post = (/** @type {string} */ path, /** @type {object} */ body) => ({ method: "POST", path, body });
  const requestId = () => id ?? fail("The id is missing.");
  switch (`${topic} ${verb}`) {
    case "user whoami":
      return post("/api/hrm/current-user", {});
    case "todo list":
      return post("/api/workflow/todo/search", {
        customDisplayPage: { current, size: 20 },
        params: { tabid: 0 },
        searchParams: { formDatas: { requestname: [{ term: "eq", content: title }] }, type: "and" },
      });
    case "todo show":
      return post("/api/workflow/request/detail", { requestId: requestId() });
    case "todo log":
      return post("/api/workflow/request/log", { requestId: requestId(), current, size: 20 });
    case "todo comment":
      return post("/api/workflow/request/comment", { requestId: requestId(), remark: text });
    case "workflow show":
      return post("/api/workflow/definition", { workflowId: requestId() });
    // Missing words land here too, as they turn into the text undefined in the key.
    default:
      return fail(USAGE);
  }
}

/**
 * The first two entries are node and this script.
 */
const [command, ...rest] = process.argv.slice(2);
if (command === "--version") console.log(VERSION);
else if (command === "--help") console.log(USAGE);
else {
  const { values, options } = read(rest);
  if (command === "authorization-url") console.log(authorizationUrl(options));
  else if (command === "request") console.log(JSON.stringify(requestOf(values, options)));
  else fail(USAGE);
}

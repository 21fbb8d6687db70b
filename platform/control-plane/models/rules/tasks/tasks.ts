import type { Intent } from "../phrases/phrases.ts";
import { exampleList } from "../texts.ts";
import { list, overview } from "./folders.ts";
import { count, find, findKind, read, summarise } from "./reading.ts";
import type { Task } from "./task.ts";
import { append, create, overwrite, replace, run } from "./writing.ts";

/** What each request leads to. */
export const tasks: Readonly<Record<Intent, Task>> = {
  greet: ({ say, locale }) => say("greet", { examples: exampleList(locale, 3) }),
  introduce: ({ say }) => say("introduce"),
  help: ({ say, locale }) => say("help", { examples: exampleList(locale) }),
  connect: ({ say }) => say("connect"),
  thank: ({ say }) => say("thank"),
  part: ({ say }) => say("part"),

  list,
  overview,
  name: read,
  read,
  summarise,
  count,
  find,
  findKind,

  create,
  overwrite,
  append,
  replace,
  run,
};

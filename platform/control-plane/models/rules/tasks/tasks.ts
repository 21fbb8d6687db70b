/*
 * Maps each recognised intent to the task that answers it. Small talk and help return a finished
 * text at once, while the other tasks are generators that first ask for tools. The record type
 * demands an entry for every intent, so a new one doesn't compile until it has a task here; naming
 * a file alone reads it.
 */
import type { Intent } from "../phrases/phrases.ts";
import { exampleList } from "../texts.ts";
import { list, overview } from "./folders.ts";
import { briefTime, forget, recall, remember, remind, reminders } from "./home.ts";
import { count, find, findKind, read, summarise } from "./reading.ts";
import type { Task } from "./task.ts";
import { append, create, overwrite, replace, run } from "./writing.ts";

/** The task for each request. */
export const tasks: Readonly<Record<Intent, Task>> = {
  // Three examples keep the greeting short; the help text below shows them all.
  greet: ({ translate, locale }) => translate("greet", { examples: exampleList(locale, 3) }),
  introduce: ({ translate }) => translate("introduce"),
  help: ({ translate, locale }) => translate("help", { examples: exampleList(locale) }),
  connect: ({ translate }) => translate("connect"),
  thank: ({ translate }) => translate("thank"),
  part: ({ translate }) => translate("part"),

  briefTime,
  remind,
  reminders,
  recall,
  forget,
  remember,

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

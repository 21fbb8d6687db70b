/*
 * Checks transactions on a fresh database for each test: what is stored after a failure, and when
 * and in which order the after-commit callbacks run.
 */
import { expect, onTestFinished, test } from "vitest";
import { openDatabase } from "./database.ts";

function open() {
  const { database, sql, ...transactions } = openDatabase(undefined);
  onTestFinished(() => database.close());
  database.exec("CREATE TABLE notes (text TEXT)");
  return {
    ...transactions,
    add: (text: string) => sql.run`INSERT INTO notes VALUES (${text})`,
    stored: () => sql.all`SELECT text FROM notes`.map((row) => row["text"]),
  };
}

test("an asynchronous action is rejected and keeps no writes", () => {
  const { transaction, add, stored } = open();
  const write = async () => {
    add("before");
    await Promise.resolve();
    throw new Error("late failure");
  };
  // @ts-expect-error The types reject it too.
  expect(() => transaction(write)).toThrow("synchronous");
  // @ts-expect-error The types reject it too.
  expect(() => transaction(() => write())).toThrow("synchronous");
  expect(stored()).toEqual([]);
});

test("a nested failure undoes only its own writes and callbacks", () => {
  const { transaction, afterCommit, add, stored } = open();
  const called: string[] = [];
  const write = (text: string) => {
    add(text);
    afterCommit(() => called.push(text));
  };
  transaction(() => {
    transaction(() => write("kept"));
    expect(() =>
      transaction(() => {
        write("undone");
        throw new Error("failed");
      }),
    ).toThrow("failed");
    // The inner transaction has succeeded, but its callback waits for the outermost commit.
    expect(called).toEqual([]);
  });
  expect([stored(), called]).toEqual([["kept"], ["kept"]]);
});

test("callbacks run in the order of their commits, also when one of them writes", () => {
  const { transaction, afterCommit } = open();
  const called: string[] = [];
  transaction(() => {
    // This inner commit happens while callbacks are already being run, so its own callback queues
    // behind "first commit" instead of running at once.
    afterCommit(() => transaction(() => afterCommit(() => called.push("later commit"))));
    afterCommit(() => called.push("first commit"));
  });
  expect(called).toEqual(["first commit", "later commit"]);
});

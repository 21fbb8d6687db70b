import type { ToolEntry } from "@corvane/client-sdk/workbench/history.ts";
import { expect, test, vi } from "vitest";
import { SendKeyProvider } from "../../../../src/renderer/productSettings/SendKeyProvider.tsx";
import { fakeBridge } from "../../../../src/renderer/testing/fakeBridge.ts";
import { screen, show, user, waitFor } from "../../../../src/renderer/testing/page.tsx";
import { QuestionCard, type QuestionAnswer } from "./QuestionCard.tsx";

const questions = [{ id: "region", question: "Which region?", options: [], allowCustom: true }];
const entry = {
  kind: "tool",
  sequence: 2,
  toolCall: { id: "call", name: "request_user_input", input: { questions } },
} as unknown as ToolEntry;

test("an answer that is being written stays until it is sent", async () => {
  const onAnswer = vi.fn<(answer: QuestionAnswer) => Promise<boolean>>(async () => false);
  const card = <QuestionCard entry={entry} draftKey="answer:ann:design:a:2" onAnswer={onAnswer} />;
  const field = () => screen.getByRole<HTMLInputElement>("textbox");
  await show(card);
  await user.type(field(), "The islands");
  await show(<p>Another conversation</p>);
  await show(card);
  expect(field().value).toBe("The islands");

  await user.type(field(), "{Enter}");
  await waitFor(() => expect(onAnswer).toHaveBeenCalledOnce());
  await waitFor(() => expect(screen.getByRole("button").getAttribute("aria-busy")).toBeNull());
  expect(field().value).toBe("The islands");
  onAnswer.mockResolvedValue(true);
  const table = "\tMon\tTue\nAnn\t1\t2";
  await user.clear(field());
  await user.paste(table);
  await user.type(field(), "{Enter}");
  await waitFor(() => expect(field().value).toBe(""));
  expect(onAnswer).toHaveBeenLastCalledWith(expect.objectContaining({ text: table }));
});

test("whoever sends messages with Ctrl and Enter starts a new line of an answer with Enter", async () => {
  const onAnswer = vi.fn<(answer: QuestionAnswer) => Promise<boolean>>(async () => true);
  const { bridge } = fakeBridge({
    productSettings: { getPersonalPreferences: () => ({ sendBehavior: "COMMAND_ENTER" }) },
  });
  const card = <QuestionCard entry={entry} draftKey="answer:ann:design:b:2" onAnswer={onAnswer} />;
  await show(<SendKeyProvider>{card}</SendKeyProvider>, { bridge });
  await user.type(
    screen.getByRole("textbox"),
    "The islands,{Enter}then the coast{Control>}{Enter}{/Control}",
  );
  await waitFor(() => expect(onAnswer).toHaveBeenCalledOnce());
  expect(onAnswer).toHaveBeenCalledWith(expect.objectContaining({ text: "The islands,\nthen the coast" }));
});

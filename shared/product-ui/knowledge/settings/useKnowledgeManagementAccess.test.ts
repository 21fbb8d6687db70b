/*
 * Drives the hook with loaders whose promises are settled by hand, in an order the test chooses.
 * It covers an overtaken answer, a failed one, and a loader that is swapped while a request is
 * open.
 */
import { act, renderHook } from "@testing-library/react";
import { expect, test } from "vitest";
import {
  KNOWLEDGE_SETTINGS_CHANGED_EVENT,
  useKnowledgeManagementAccess,
} from "./useKnowledgeManagementAccess.ts";

test("only the latest answer about the current account counts", async () => {
  // One entry per load call, in call order and across both loaders; settle picks by that index.
  const asked: PromiseWithResolvers<boolean>[] = [];
  const loaderOf = () => () => {
    const answer = Promise.withResolvers<boolean>();
    asked.push(answer);
    return answer.promise;
  };
  const first = loaderOf();
  const { result, rerender } = renderHook(useKnowledgeManagementAccess, { initialProps: first });
  const settle = (index: number, isManager: boolean | Error) =>
    act(async () =>
      typeof isManager === "boolean" ? asked[index]?.resolve(isManager) : asked[index]?.reject(isManager),
    );
  expect(result.current).toBeUndefined();
  act(() => void dispatchEvent(new Event("focus")));
  await settle(1, true);
  await settle(0, false);
  expect(result.current).toBe(true);

  act(() => void dispatchEvent(new Event(KNOWLEDGE_SETTINGS_CHANGED_EVENT)));
  await settle(2, new Error("offline"));
  expect(result.current).toBe(false);

  // Request 3 belongs to the first loader, and the rerender adds request 4, which stays open. The
  // old loader's true must not show.
  act(() => void dispatchEvent(new Event("focus")));
  rerender(loaderOf());
  await settle(3, true);
  expect(result.current).toBeUndefined();
});

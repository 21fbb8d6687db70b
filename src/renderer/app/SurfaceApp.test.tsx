/*
 * Checks that a further window starts from the local account when the status request fails, then
 * follows a pushed change of name, language and colours.
 */
import { act, cleanup, render } from "@testing-library/react";
import { afterEach, expect, test, vi } from "vitest";
import { testSignedInState } from "../../shared/testing/authState.ts";
import { useAccount } from "../data/pageContext.ts";
import { createTestHost } from "../testing/host.ts";
import { SurfaceApp } from "./SurfaceApp.tsx";

afterEach(cleanup);

const Name = () => useAccount().displayName;

test("a further window opens without a connection, and follows the account, its language and its colours", async () => {
  const ann = testSignedInState(["design"]);
  const host = createTestHost({
    "identity:local-status": () => ({ ...ann, displayName: "Ann", locale: "ja-JP", appearance: "dark" }),
    "identity:status": () => Promise.reject(new Error("CONTROL_PLANE_TIMEOUT")),
  });
  const { container } = render(
    <SurfaceApp bridge={host.desktop}>
      <Name />
    </SurfaceApp>,
  );
  await vi.waitFor(() => expect(container.textContent).toBe("Ann"));
  // `lang` is copied as a string, but `dataset` is a live view of the element. That is why the
  // second check reads the language again and reuses `dataset`.
  const { lang, dataset } = document.documentElement;
  expect([lang, dataset["theme"]]).toEqual(["ja", "dark"]);

  // The pushed state differs in all three respects, so a value left over from the first would
  // show.
  await act(async () =>
    host.push("identity:state-changed", { ...ann, displayName: "Bo", locale: "en-US", appearance: "light" }),
  );
  await vi.waitFor(() => expect(container.textContent).toBe("Bo"));
  expect([document.documentElement.lang, dataset["theme"]]).toEqual(["en", "light"]);
});

/*
 * Checks that a failed upload is still reported after the list that started it has gone. A small
 * page swaps the list for plain text while the upload hangs on a promise that the test controls,
 * and the notice is then looked for in the whole document.
 */
import { fireEvent } from "@testing-library/react";
import { useState } from "react";
import { expect, test } from "vitest";
import { press, screen, show, waitFor } from "../../../src/renderer/testing/page.tsx";
import type { WorkAttachmentPort } from "./types.ts";
import { WorkItemAttachmentList } from "./WorkItemAttachmentList.tsx";

test("whoever has left the page hears that a file couldn't be added", async () => {
  const uploading = Promise.withResolvers<never>();
  const port = { upload: () => uploading.promise } as unknown as WorkAttachmentPort;
  function Page() {
    const [isLeft, setLeft] = useState(false);
    if (isLeft) return "Elsewhere";
    return (
      <>
        <button onClick={() => setLeft(true)}>Leave</button>
        <WorkItemAttachmentList
          workItemId="a"
          files={[]}
          editable
          port={port}
          onOpen={() => undefined}
          onChanged={() => undefined}
        />
      </>
    );
  }
  await show(<Page />, { locale: "en-US", toasts: true });
  const item = { webkitGetAsEntry: () => null, getAsFile: () => new File(["1"], "film.mp4") };
  fireEvent.drop(screen.getByText("Add files"), { dataTransfer: { types: ["Files"], items: [item] } });
  // The row appears once the upload is under way; leaving before that would not test a pending
  // one.
  await screen.findByText("film.mp4");
  await press("Leave");
  // Rejected only after leaving, so that the toast has to carry the message, as the inline alert
  // is gone.
  uploading.reject(new Error("DESKTOP_NETWORK_UNAVAILABLE"));
  await waitFor(() => expect(document.body.textContent).toContain("Not added: film.mp4"));
});

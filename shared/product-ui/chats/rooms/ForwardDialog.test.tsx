/*
 * Checks that going over the recipient limit in `RecipientDialog` shows an error and blocks
 * sending without dropping a choice, and that removing one recipient lifts both. The expected
 * texts spell out 20 and 21, so they must change along with the limit.
 */
import { MAX_FORWARD_TARGETS } from "@corvane/client-sdk/groupChats/selections.ts";
import { fireEvent } from "@testing-library/react";
import { expect, test, vi } from "vitest";
import { button, screen, show } from "../../../../src/renderer/testing/page.tsx";
import { ChatScopeProvider, type ChatScope } from "../types.ts";
import { RecipientDialog } from "./ForwardDialog.tsx";
import { RoomsScreenProvider, type RoomsScreen } from "./screen.ts";

test("who has chosen too many recipients is told so, and loses none", async () => {
  // One more member than allowed, with ids m0 to m20. None equals the viewer's id, which the
  // dialog would leave out.
  const directory = Array.from({ length: MAX_FORWARD_TARGETS + 1 }, (_each, index) => ({
    id: `m${index}`,
    type: "MEMBER",
    label: `Member ${index}`,
  }));
  // Only what the dialog reads is filled in, hence the cast.
  const rooms = {
    viewer: { id: "ann", name: "Ann" },
    rooms: { data: [] },
    directory: { data: { directory } },
  } as unknown as RoomsScreen;
  await show(
    <ChatScopeProvider value={{ avatarHref: String } as unknown as ChatScope}>
      <RoomsScreenProvider value={rooms}>
        <RecipientDialog
          title="Share"
          submitLabel="Send"
          canMerge={false}
          submit={vi.fn()}
          successMessage={String}
          onDone={vi.fn()}
          onClose={vi.fn()}
        />
      </RoomsScreenProvider>
    </ChatScopeProvider>,
  );
  for (const option of screen.getAllByRole("option")) fireEvent.click(option);
  await screen.findByText("Choose at most 20 chats and people at once.");
  expect(button("Send (21)")?.disabled).toBe(true);

  // A click on a chosen option takes it back, bringing 21 down to 20, which is still allowed.
  fireEvent.click(screen.getAllByRole("option")[0] as Element);
  await vi.waitFor(() => expect(button("Send (20)")?.disabled).toBe(false));
  expect(screen.queryByText(/at most 20/)).toBeNull();
});

/*
 * Checks which of three ways a companion message takes, the host's moment, the edition's
 * announcement or a plain notification, and that a delivery waits for the permission. The helper
 * start builds a fake shell around one permission state and returns the notices with their mocks,
 * so each call of it begins with fresh call counts.
 */
import { expect, test, vi } from "vitest";
import { createDesktopTodayCompanionNotifications } from "./companionNotices.ts";

const message = { id: "00000000-0000-4000-8000-000000000001", category: "brief" };

function start(state: string, canRequest = false) {
  const showNotification = vi.fn<(notice: object) => Promise<boolean>>(async () => true);
  const requestNotificationPermission = vi.fn<() => unknown>(async () => ({ state: "granted" }));
  const shell = {
    showNotification,
    requestNotificationPermission,
    // The state read here stays the same even after a request, so "granted" after "prompt" can
    // only come from the request's own answer.
    notificationPermission: async () => ({ state, canRequest }),
  };
  const [deliverMoment, deliverEdition] = [vi.fn<() => Promise<void>>(), vi.fn<() => Promise<void>>()];
  const options = { workspaceSlug: "acme", categoryLabel: "Companion", deliverMoment, deliverEdition };
  const notices = createDesktopTodayCompanionNotifications(shell as never, options);
  return { notices, showNotification, deliverMoment, deliverEdition, requestNotificationPermission };
}

// The numbers are the calls of deliverMoment, deliverEdition and showNotification, in this order.
// A single 1 in each row shows that the ways exclude each other.
test.each([
  ["a moment is the host's to show", { category: "moment" }, [1, 0, 0]],
  ["an edition is announced as one", { sourceRef: { editionSignal: "true" } }, [0, 1, 0]],
  ["only the text counts as an edition's signal", { sourceRef: { editionSignal: true } }, [0, 0, 1]],
])("%s", async (_name, fields, calls) => {
  const { notices, deliverMoment, deliverEdition, showNotification } = start("granted");
  await notices.show({ ...message, ...fields }, "Title", "Body");
  expect([deliverMoment, deliverEdition, showNotification].map(({ mock }) => mock.calls.length)).toEqual(
    calls,
  );
});

test("nothing is claimed or shown without the system's permission", async () => {
  // The state "prompt" is mapped to "default", which is not "granted", so show and flush both end
  // before a delivery.
  const { notices, deliverMoment, deliverEdition } = start("prompt");
  await notices.show({ ...message, category: "moment" }, "Title", "Body");
  await notices.flush();
  expect(deliverMoment).not.toHaveBeenCalled();
  expect(deliverEdition).not.toHaveBeenCalled();
  expect(await notices.permission()).toBe("default");
});

test("the system is asked only where it can be", async () => {
  // canRequest is false by default here, so the state that was read is returned without a request.
  const fixed = start("denied");
  expect(await fixed.notices.requestPermission()).toBe("denied");
  expect(fixed.requestNotificationPermission).not.toHaveBeenCalled();
  expect(await start("prompt", true).notices.requestPermission()).toBe("granted");
});

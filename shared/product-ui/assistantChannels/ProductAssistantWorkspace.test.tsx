/*
 * Checks which conversation the workspace shows as its initial host becomes known late or changes,
 * before and after the user has seen or touched one.
 */
import { test } from "vitest";
import { screen, show, user } from "../../../src/renderer/testing/page.tsx";
import {
  ProductAssistantWorkspace,
  type ProductAssistantWorkspaceProps,
} from "./ProductAssistantWorkspace.tsx";

/**
 * Never settles, and the proxy returns it for any controller method, so the outcome depends on the
 * props alone.
 */
const loading = () => new Promise<never>(() => undefined);
const page = (initialHost?: ProductAssistantWorkspaceProps["initialHost"]) => (
  <ProductAssistantWorkspace
    controller={new Proxy({}, { get: () => loading }) as ProductAssistantWorkspaceProps["controller"]}
    onChannelsChanged={() => () => undefined}
    localConversation={() => "From here"}
    cloudConversation={() => "From the cloud"}
    localError={false}
    cloudError={false}
    onRetry={() => undefined}
    initialHost={initialHost}
  />
);

test("where the assistant waits shows as soon as that is known", async () => {
  await show(page());
  // getByText throws when the text is missing, so the lookup is itself the assertion.
  screen.getByText("From here");
  await show(page("CLOUD"));
  screen.getByText("From the cloud");
  // It waits no more, now that it is seen.
  await show(page("LOCAL"));
  screen.getByText("From the cloud");
});

test("the conversation in which the user has begun stays", async () => {
  await show(page());
  // The click is what counts as having begun; the CLOUD host that follows must not replace the
  // conversation.
  await user.click(screen.getByText("From here"));
  await show(page("CLOUD"));
  screen.getByText("From here");
});

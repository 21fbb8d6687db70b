/*
 * Runs example messengers and connects an assistant channel to them as a person with a phone
 * would. Opening the phone yields options that must go into the application's start, since both
 * the desktop and the control plane have to reach these messengers. Opening a chat then plays both
 * sides, the application through its bridge and the phone through the messengers' store, until the
 * channel is connected.
 */
import type { AssistantChannelProvider } from "@corvane/client-sdk/assistantChannels/channels.ts";
import { exampleMessengers } from "../../platform/control-plane/assistantChannels/services.ts";
import { controlPlaneModule } from "../../platform/control-plane/module.ts";
import { provide } from "../../platform/control-plane/services.ts";
import { startMessengers } from "../../platform/messengers/server.ts";
import { serve } from "../../src/host/testing/httpServer.ts";
import type { SignedInApplication } from "./signedInApplication.ts";
import { until } from "./workbench.ts";

/** A phone with the messengers behind it, and the options of an application that reaches them. */
export async function openPhone() {
  const phone = await startMessengers();
  const { origin } = phone;
  // The desktop doesn't get the origin itself but the address of this small server, which answers
  // each request with the origin as JSON. The control plane gets the origin directly, through the
  // module below.
  const addresses = await serve((_request, response) => response.end(JSON.stringify({ origin })));
  const modules = [
    controlPlaneModule({
      name: "phone",
      provides: [provide(exampleMessengers, () => ({ origin: Promise.resolve(origin) }))],
    }),
  ];
  const options = { environment: { CORVANE_MESSENGERS_URL: addresses }, modules };
  return { ...phone, options, [Symbol.asyncDispose]: phone.close };
}

/** Scans the messenger's code, and gives the chat with its bot. */
export async function openChat(
  { store, scan, write }: Awaited<ReturnType<typeof openPhone>>,
  app: SignedInApplication,
  provider: AssistantChannelProvider,
) {
  const call = <Result>(action: string) =>
    app.invoke<Result>(`assistantChannels.${action}`, app.workspace.id, provider);
  // Has to come first, since it is what brings up the code that the phone then waits for and
  // scans.
  await call("beginAuthorization");
  const waiting = () => store.scans.values().find(({ state }) => state === "waiting");
  scan((await until("a code", waiting)).code);
  const { bindingCode } = await until("the code is taken", async () => {
    const now = await call<{ readonly state: string; readonly bindingCode?: string }>("refreshAuthorization");
    // Either state ends the wait. A binding code may come with it, and is then sent to the bot as
    // a chat message further down.
    return ["CONNECTED", "AWAITING_BINDING"].includes(now.state) && now;
  });
  // Read only after the code has been taken, because the newest bot is taken to be the one of this
  // scan.
  const botId = store.state.bots.at(-1)?.id ?? "";
  if (bindingCode) write(botId, bindingCode);
  await until("it is connected", async () => {
    const { state } = await call<{ readonly state: string }>("snapshot");
    return state === "CONNECTED";
  });
  const heard = () =>
    store.state.messages.filter((each) => each.isFromBot && each.botId === botId).map(({ text }) => text);
  return {
    heard,
    write: (text: string, options?: Parameters<typeof write>[2]) => write(botId, text, options),
    // Searches from the newest message back and matches a part of the text. Messages that came
    // before the call count too, so a repeated answer needs a distinct text.
    hears: (text: string) =>
      until(`the phone hears "${text}"`, () => heard().findLast((each) => each.includes(text))),
  };
}

/** What the whole application costs while idle, with all three messengers connected. Reads Linux's process table. */
import { once } from "node:events";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import {
  ASSISTANT_CHANNEL_PROVIDERS,
  type AssistantChannelSnapshot,
} from "@corvane/client-sdk/assistantChannels/channels.ts";
import { startMessengers } from "../platform/messengers/server.ts";
import { startSignedInApplication } from "../tests/support/signedInApplication.ts";
import { until } from "../tests/support/workbench.ts";
import { reportIdleApplication, untilIdle } from "./support/processTime.ts";

// Leaves with code 0, so that a machine without /proc counts as skipped and not as failed.
if (process.platform !== "linux") {
  console.log("skipped: needs /proc");
  process.exit(0);
}

const phone = await startMessengers();
/**
 * The application is given the address of this small server, which answers any request with the
 * origin of the simulated messengers.
 */
const addresses = createServer((_request, response) => {
  response.end(JSON.stringify({ origin: phone.origin }));
});
// Port 0 lets the system choose a free one. The port can be read only once the server listens,
// since address() returns null before.
await once(addresses.listen(0, "127.0.0.1"), "listening");
try {
  // The application is disposed of when the try block is left, and so before the finally block
  // closes the servers it talks to.
  await using app = await startSignedInApplication({
    environment: { CORVANE_MESSENGERS_URL: `http://127.0.0.1:${(addresses.address() as AddressInfo).port}` },
  });
  const ask = (method: string, ...values: unknown[]) =>
    app.invoke<AssistantChannelSnapshot>(`assistantChannels.${method}`, app.workspace.id, ...values);
  const isConnected = async (provider: string) => (await ask("snapshot", provider)).state === "CONNECTED";
  // The messengers are connected one after another. So the first waiting scan belongs to the
  // current provider, and the newest bot is the one just made.
  for (const provider of ASSISTANT_CHANNEL_PROVIDERS) {
    await ask("beginAuthorization", provider);
    const scan = phone.store.scans.values().find(({ state }) => state === "waiting");
    phone.scan(scan?.code ?? "");
    await ask("refreshAuthorization", provider);
    await until(`${provider} is connected`, async () => {
      const { state, bindingCode } = await ask("snapshot", provider);
      const bot = phone.store.state.bots.at(-1);
      // A scan alone may not finish the connection: while the channel awaits its binding, the code
      // is written to the bot as a chat message, on each poll until the state changes.
      if (state === "AWAITING_BINDING" && bindingCode && bot) phone.write(bot.id, bindingCode);
      return state === "CONNECTED";
    });
  }
  // The scans' own windows are gone afterwards, and the channels go on by themselves.
  await app.restart();
  // Nothing is scanned or bound this time; the check only waits for the channels to return by
  // themselves.
  for (const provider of ASSISTANT_CHANNEL_PROVIDERS)
    await until(`${provider} is connected again`, () => isConnected(provider));
  await untilIdle(app.page, "the start");
  await reportIdleApplication("idle application, three phone channels, from 60 s after its start on");
} finally {
  addresses.close();
  await phone.close();
}

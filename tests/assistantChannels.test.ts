import { test, vi } from "vitest";
import { openPhone } from "./support/phone.ts";
import { startSignedInApplication } from "./support/signedInApplication.ts";

test("messages from the phone are answered by this desktop, by the cloud and after a restart", async () => {
  await using phone = await openPhone();
  await using app = await startSignedInApplication({ locale: "en-US", ...phone.options });
  const { messages } = phone.store.state;
  /** Writes from the phone, and waits for the answer with its file. */
  async function ask(botId: string, file: string): Promise<void> {
    phone.write(botId, `Make a file ${file} with hello`);
    const sent = () => messages.filter((message) => message.isFromBot && message.botId === botId);
    await vi.waitUntil(() => sent().some(({ text }) => text.includes(file)) && sent().at(-1)?.fileId);
  }
  const card = app.page.getByRole("region", { name: "WeChat" });
  async function connect(): Promise<string> {
    await card.getByRole("button", { name: "Connect", exact: true }).click();
    await app.page.getByRole("img", { name: "Code to connect WeChat" }).waitFor();
    const waiting = () => phone.store.scans.values().find(({ state }) => state === "waiting");
    phone.scan((await vi.waitUntil(waiting)).code);
    await app.page.getByText("You can now write to your assistant in WeChat.").waitFor();
    await app.page.keyboard.press("Escape");
    return phone.store.state.bots.at(-1)?.id ?? "";
  }

  await app.open("/work");
  await app.page.getByRole("button", { name: "Phone assistant", exact: true }).click();
  const desktopBot = await connect();
  await ask(desktopBot, "notes.md");
  await app.page.getByText("Make a file notes.md with hello").waitFor();

  await card.getByRole("radio", { name: "Cloud" }).click();
  await card.getByText("Scan a code to connect WeChat. The cloud will answer.").waitFor();
  await ask(await connect(), "cloud.md");

  // The desktop still has its own sign-in, and goes on by itself after a restart.
  await card.getByRole("radio", { name: "This computer" }).click();
  await card.getByText("This computer answers.").waitFor();
  await app.restart();
  await ask(desktopBot, "later.md");
});

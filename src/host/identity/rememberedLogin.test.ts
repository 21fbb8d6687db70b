import { readdir, readFile } from "node:fs/promises";
import path from "node:path";
import type { LoginPolicy } from "@corvane/client-sdk/passwordLogin/types.ts";
import { expect, test } from "vitest";
import { loginDesk, refuse, type Answers } from "../../main/identity/auth/login/testing/loginDesk.ts";
import { testLoginSession } from "../../shared/testing/loginSession.ts";
import { temporaryFolder } from "../testing/temporaryFolder.ts";
import { LocalDesktopRememberedLoginStore } from "./rememberedLogin.ts";

const open: LoginPolicy = { loginMethods: ["ACCOUNT_PASSWORD", "EMAIL_CODE"], passwordMinimumLength: 8 };
const both = { account: true, password: true };
const neither = { account: false, password: false };
const saved = { ...both, useSavedPassword: true };

const swapBits = (bytes: Uint8Array) => bytes.map((byte) => byte ^ 0xff);

/** A desktop on which Ann has signed in with what may be remembered, under a policy that may change. */
async function rememberingDesk({ isLocked = false, ...answers }: Answers & { isLocked?: boolean } = {}) {
  const folder = await temporaryFolder();
  const file = path.join(folder, "remembered.json");
  const secrets = {
    available: async () => !isLocked,
    encrypt: async (text: string) => swapBits(Buffer.from(text)),
    decrypt: async (bytes: Uint8Array) => Buffer.from(swapBits(bytes)).toString(),
  };
  const rememberedLogin = new LocalDesktopRememberedLoginStore(file, secrets);
  const control = { policy: (): unknown => open, sessions: (): unknown => testLoginSession(), ...answers };
  const desk = await loginDesk(
    { policy: () => control.policy(), sessions: () => control.sessions() },
    { rememberedLogin },
  );
  await desk.loadLoginPolicy();
  await desk.loginWithPassword({ username: "Ann", password: "first-pw", remember: both });
  desk.asked.length = 0;
  const stored = async () => ((await readdir(folder)).length === 0 ? undefined : JSON.parse(await readFile(file, "utf8")));
  return { ...desk, control, stored };
}

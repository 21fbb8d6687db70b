import { supportedLocales } from "@corvane/localization/locales.ts";
import type { ControlPlaneClient } from "../controlPlane/client.ts";
import type { UserChange } from "../controlPlane/operations/account.ts";
import { appearances } from "../identity/profile.ts";
import { strongVersion } from "../validation/entityTag.ts";
import { parse } from "../validation/parse.ts";
import { count } from "../validation/schemas.ts";
import { isOneOf } from "../validation/values.ts";

const RESPONSE_INVALID = "SETTINGS_RESPONSE_INVALID";

export type GeneratedSettingId = "appearance" | "locale";

export interface SettingsPageState {
  readonly actorId: string;
  readonly version: number;
  readonly values: Readonly<Record<GeneratedSettingId, string>>;
}

type Profile = Awaited<ReturnType<ControlPlaneClient["getProfileV1"]>>;

function userChange(settingId: GeneratedSettingId, value: string): UserChange {
  if (settingId === "locale" && isOneOf(value, supportedLocales)) return { locale: value };
  if (settingId === "appearance" && isOneOf(value, appearances)) {
    return { appearance: value.toUpperCase() as Uppercase<typeof value> };
  }
  throw new Error("SETTING_VALUE_INVALID");
}

/** The account's appearance and language as named settings, saved against the version that was loaded. */
export class SettingsPageController {
  readonly #client: ControlPlaneClient;
  readonly #credentials: { load(): Promise<string> };
  #state: SettingsPageState | undefined;

  constructor(client: ControlPlaneClient, credentials: { load(): Promise<string> }) {
    this.#client = client;
    this.#credentials = credentials;
  }

  async load(): Promise<SettingsPageState> {
    return this.#keep(await this.#client.getProfileV1(await this.#credentials.load()));
  }

  async save(settingId: GeneratedSettingId, value: string): Promise<SettingsPageState> {
    const change = userChange(settingId, value);
    const { actorId, version } = this.#state ?? (await this.load());
    // After a failure, such as a conflict, the next save starts from the current record.
    this.#state = undefined;
    const tag = strongVersion(version, RESPONSE_INVALID);
    return this.#keep(await this.#client.updateUserV1(tag, actorId, change, await this.#credentials.load()));
  }

  #keep({ id, version, appearance, locale }: Profile): SettingsPageState {
    const values = { appearance: appearance?.toLowerCase() ?? "system", locale: locale ?? "zh-CN" };
    return (this.#state = { actorId: id, version: parse(count, version, RESPONSE_INVALID), values });
  }
}

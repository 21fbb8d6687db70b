import type { Locale } from "@corvane/localization";
import type { DesktopOs } from "./desktopOs.ts";
import { request, requestGroup } from "../ipc/contract.ts";

export interface DesktopApplicationInformation {
  readonly apiUrl: string;
  readonly appUrl: string;
  readonly version: string;
  /** Of the links that open this application: a run from source has a scheme of its own. */
  readonly urlScheme: string;
  readonly os: DesktopOs;
  readonly systemVersion: string;
  readonly systemLocale: Locale;
}

export const appRequests = requestGroup("app", {
  info: request().as("get-info").returns<DesktopApplicationInformation>(),
});

import type { Locale } from "@corvane/localization";
import type { DesktopOs } from "./desktopOs.ts";
import { request, requestGroup } from "../ipc/contract.ts";

export interface DesktopApplicationInformation {
  readonly apiUrl: string;
  readonly appUrl: string;
  readonly version: string;
  readonly os: DesktopOs;
  readonly systemVersion: string;
  readonly systemLocale: Locale;
}

export const appRequests = requestGroup("app", {
  info: request().as("get-info").returns<DesktopApplicationInformation>(),
});

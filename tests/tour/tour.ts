import { readdirSync } from "node:fs";
import type { Page } from "playwright-core";
import type { SignedInApplication } from "../support/signedInApplication.ts";

export interface TourStop {
  /** Names the screenshots, and selects the stop in `CORVANE_TOUR`. */
  readonly name: string;
  readonly route: string;
  /** Waits for the content, or opens a dialog. It runs in both languages, so avoid translated texts. */
  readonly prepare?: (page: Page) => Promise<unknown>;
}

/** The default export of each file in `domains/`: fills an empty workspace and says what to visit. */
export type Tour = (app: SignedInApplication) => readonly TourStop[] | Promise<readonly TourStop[]>;

const folder = new URL("domains/", import.meta.url);

export const tourDomains = (): string[] => readdirSync(folder).map((file) => file.replace(/\.ts$/, ""));

export const loadTour = async (domain: string): Promise<Tour> =>
  ((await import(new URL(`${domain}.ts`, folder).pathname)) as { default: Tour }).default;

import { hash } from "node:crypto";
import {
  validateSkillResourceBundle,
  type SkillBundleOptions,
} from "@corvane/client-sdk/skills/resourceBundle.ts";

export const sha256Hex = (data: Uint8Array | string): string => hash("sha256", data);

/** The checked and decoded files of one version of a skill. */
export const readSkillResources = (
  raw: unknown,
  options: Omit<SkillBundleOptions, "decodeBase64" | "sha256Hex">,
) =>
  validateSkillResourceBundle(raw, {
    ...options,
    sha256Hex,
    decodeBase64: (text) => Buffer.from(text, "base64"),
  });

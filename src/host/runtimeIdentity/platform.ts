/*
 * Translates Node's platform names into the program's own and narrows them. The narrowing function
 * expects a translated name: "macos" passes, whereas "darwin" throws.
 */
import type { RuntimeIdentityPlatform } from "../../shared/runtimeIdentity/snapshot.ts";

export type SupportedPlatform = Exclude<RuntimeIdentityPlatform, "unsupported">;

export const runtimeIdentityPlatform = (platform: string): RuntimeIdentityPlatform =>
  platform === "darwin" ? "macos" : platform === "win32" ? "windows" : "unsupported";

export function requireSupportedPlatform(platform: string): SupportedPlatform {
  if (platform !== "macos" && platform !== "windows")
    throw new Error("RUNTIME_IDENTITY_PLATFORM_UNSUPPORTED");
  return platform;
}

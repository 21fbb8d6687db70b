const names = { darwin: "macos", win32: "windows", linux: "linux" } as const;

export type DesktopOs = (typeof names)[keyof typeof names] | "unknown";

/** The operating system as pages know it. */
export const desktopOs = (platform: string): DesktopOs => names[platform as keyof typeof names] ?? "unknown";

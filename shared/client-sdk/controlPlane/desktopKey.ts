/** By which a local control plane knows the desktop that belongs to it. */
export const DESKTOP_KEY_HEADER = "x-corvane-desktop-key";

/** Requests as that desktop sends them. */
export const withDesktopKey =
  (key: string, fetchImpl: typeof fetch): typeof fetch =>
  async (input, init) => {
    const headers = new Headers(init?.headers);
    headers.set(DESKTOP_KEY_HEADER, key);
    return fetchImpl(input, { ...init, headers });
  };

/**
 * Wraps `fetch` so that a GET for a picture with manual redirects goes out without credentials and
 * a redirect comes back as a bare status and `location`, while other requests pass through
 * unchanged.
 */
const PICTURE_PATH = "/api/file/preview";

/** Pictures of forms can redirect to where they are stored; the engine checks that address itself. */
export const createOstrelImageFetch =
  (fallback: typeof fetch = (input, init) => globalThis.fetch(input, init)): typeof fetch =>
  async (input, init) => {
    const url = new URL(input instanceof Request ? input.url : input);
    const { method = "GET", redirect, headers, signal } = init ?? {};
    if (redirect !== "manual" || method !== "GET" || url.pathname !== PICTURE_PATH)
      return fallback(input, init);
    const response = await fallback(url, {
      redirect,
      credentials: "omit",
      ...(headers && { headers }),
      ...(signal && { signal }),
    });
    const location = response.headers.get("location");
    if (response.status < 300 || response.status >= 400 || location === null) return response;
    // The redirect's own body isn't used; cancelling it releases the connection.
    await response.body?.cancel();
    return new Response(null, { status: response.status, headers: { location } });
  };

/** Routes are paths inside the application; this origin only lets the URL parser read them. */
const ORIGIN = "https://route.invalid";
const MAXIMUM_LENGTH = 2048;

const WINDOWS_DRIVE = /^\/[a-z]:\//i;
const SECRET_PARAMETER =
  /^(?:(?:access|refresh)[_-]?token|token|code|secret|password|authorization|cookie|api[_-]?key)$/i;

/** The route as a URL, or nothing when it leaves the application in any reading of it. */
export function resolveRoute(route: string): URL | undefined {
  if (route.length > MAXIMUM_LENGTH || !/^\/(?!\/)[^\\]*$/.test(route)) return undefined;
  let decoded: string;
  try {
    decoded = decodeURIComponent(route);
  } catch {
    return undefined;
  }
  if (WINDOWS_DRIVE.test(decoded) || decoded.split(/[/?#]/).includes("..")) return undefined;
  const url = URL.parse(route, ORIGIN);
  return url?.origin === ORIGIN ? url : undefined;
}

/** A route that may be kept and shown: it leads into the application and carries no secret. */
export function requireRoute(route: string): URL {
  const url = resolveRoute(route);
  if (!url) throw new Error("TAB_ROUTE_INVALID");
  if ([...url.searchParams.keys()].some((name) => SECRET_PARAMETER.test(name))) {
    throw new Error("TAB_ROUTE_SECRET_DENIED");
  }
  return url;
}

/** What diagnostics say about where the user was. */
export function desktopRecoveryRoute(route: string): string {
  const { pathname, search } = requireRoute(route);
  return pathname + search;
}

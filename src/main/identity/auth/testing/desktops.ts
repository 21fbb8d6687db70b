/*
 * Runs desktop auth services against one test control plane, all through a single client. A
 * request goes from the client through the renewing fetch and the test network to the real
 * `fetch`, so a fault set on the network can hit any desktop. What a desktop stores depends on its
 * folder instead.
 */
import { createControlPlaneClient } from "@corvane/client-sdk/controlPlane/client.ts";
import { startTestControlPlane } from "../../../../../platform/control-plane/testing/controlPlane.ts";
import { createDesktopAuthSessionStore } from "../../../../host/identity/sessionStore.ts";
import { createRenewingFetch, type RenewToken } from "../../../../host/network/renewingFetch.ts";
import { temporaryFolder } from "../../../../host/testing/temporaryFolder.ts";
import { createDesktopAuthService, type DesktopAuthService } from "../authService.ts";
import type { DesktopAuthCollaborators } from "../core.ts";
import type { LoginCollaborators } from "../login/login.ts";

type Accident = (response: Response) => Response | Promise<Response>;

/** The transport to the control plane, on which a test can drop and delay responses. */
function testNetwork() {
  const sent: string[] = [];
  const accidents = new Map<string, Accident>();
  // Serves as both the flag for silence and the promise that every request sent meanwhile waits
  // on.
  let swallowed: Promise<never> | undefined;
  const network = {
    isDown: false,
    isSilent: () => swallowed !== undefined,
    /** Nothing answers any more; at the end, all that waits is lost. */
    swallow(): Disposable {
      const end = Promise.withResolvers<never>();
      // Without this handler, ending a silence in which nothing was sent would raise an unhandled
      // rejection.
      end.promise.catch(() => undefined);
      swallowed = end.promise;
      return {
        [Symbol.dispose]() {
          swallowed = undefined;
          end.reject(new TypeError("fetch failed"));
        },
      };
    },
    count: (pathname: string) => sent.filter((each) => each === pathname).length,
    /** Intercepts the next response from there. */
    next: (pathname: string, accident: Accident) => void accidents.set(pathname, accident),
    fetch: async (input: string | URL | Request, init?: RequestInit): Promise<Response> => {
      const { pathname } = new URL(input instanceof Request ? input.url : input);
      // Recorded before any fault applies, so `count` includes requests that got no answer.
      sent.push(pathname);
      if (swallowed) return swallowed;
      if (network.isDown) throw new TypeError("fetch failed");
      const accident = accidents.get(pathname);
      // Removed before the request is sent, so a second request to the same path, even a
      // concurrent one, goes through normally.
      accidents.delete(pathname);
      // The control plane has already handled the request when the accident runs; only its
      // response is affected.
      const response = await fetch(input, init);
      return accident ? accident(response) : response;
    },
    /** Holds the next response until `release` is called; `reached` signals its arrival. */
    hold(pathname: string) {
      const reached = Promise.withResolvers<void>();
      const released = Promise.withResolvers<void>();
      // Uses the same single slot per path as `next`, so a later `next` or `hold` replaces one not
      // yet used.
      network.next(pathname, async (response) => {
        reached.resolve();
        await released.promise;
        return response;
      });
      return { reached: reached.promise, release: () => released.resolve() };
    },
  };
  return network;
}

/**
 * Loses the response after the request took effect, unlike `isDown`, which stops it from being
 * sent.
 */
export const lost: Accident = () => {
  throw new TypeError("fetch failed");
};

interface StartOptions
  extends Pick<LoginCollaborators, "rememberedLogin">, Pick<DesktopAuthCollaborators, "deleted"> {
  readonly now?: () => number;
  readonly folder?: string;
}

/** Desktops that share a control plane. */
export async function testDesktops() {
  const { plane, signIn, wait } = await startTestControlPlane();
  const network = testNetwork();
  const baseUrl = plane.baseUrl();
  const desktops: DesktopAuthService[] = [];
  // A refused token doesn't say whose it is, so each desktop is asked; the first in starting order
  // to return a token wins, and one rejection fails the renewal.
  const renewToken: RenewToken = async (...refused) => {
    const tokens = await Promise.all(desktops.map((desktop) => desktop.renewAccessToken(...refused)));
    return tokens.find((token) => token !== undefined);
  };
  const fetchImpl = createRenewingFetch(network.fetch, renewToken);
  const client = createControlPlaneClient({ baseUrl, surface: "desktop", fetch: fetchImpl });
  const userData = await temporaryFolder();
  // Without a `folder`, each start shares `userData`, so a second desktop finds the login the
  // first one stored, as after a restart.
  function start({ now = plane.now, folder = userData, ...more }: StartOptions = {}): DesktopAuthService {
    const desktop = createDesktopAuthService({
      ...more,
      client,
      sessions: createDesktopAuthSessionStore(folder),
      fingerprint: async () => "desktop-test",
      now,
      baseUrl,
      fetchImpl,
    });
    desktops.push(desktop);
    return desktop;
  }
  return {
    plane,
    client,
    network,
    signIn,
    wait,
    userData,
    start,
    /** Another desktop, on which this address has just signed in. */
    signedIn: async (email: string) => {
      // A folder of its own keeps this login from replacing the one in `userData`.
      const desktop = start({ folder: await temporaryFolder() });
      await desktop.saveSession(signIn(email));
      return desktop;
    },
  };
}

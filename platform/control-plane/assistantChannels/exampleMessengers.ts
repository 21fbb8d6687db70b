import path from "node:path";
import type { Messengers } from "../../messengers/server.ts";
import { startOnLastPort } from "../besidePort.ts";
import { controlPlaneModule } from "../module.ts";
import { provide } from "../services.ts";
import { exampleMessengers } from "./services.ts";

/** Not registered: only a control plane that is started as a program has the messengers beside it. */
export function exampleMessengersModule() {
  const messengers = Promise.withResolvers<Messengers>();
  // Whoever asks for their address learns that they can't run.
  messengers.promise.catch((failure: unknown) =>
    console.error("[control-plane] The example messengers can't run.", failure),
  );
  const origin = messengers.promise.then((server) => server.origin);
  origin.catch(() => undefined);
  return controlPlaneModule({
    name: "exampleMessengers",
    provides: [provide(exampleMessengers, () => ({ origin }))],
    rawRoutes: () => ({
      // The application knows this address before the messengers have one.
      "GET /v1/messengers": async (url, _request, response) => {
        if (url.pathname.endsWith("/phone"))
          return void response.writeHead(303, { Location: `${await origin}/` }).end();
        const answer = JSON.stringify({ origin: await origin });
        response.writeHead(200, { "Content-Type": "application/json" }).end(answer);
      },
    }),
    start(plane) {
      const folder = path.join(plane.dataRoot, "messengers");
      const starting = import("../../messengers/server.ts").then(({ startMessengers }) =>
        startOnLastPort(folder, (port) => startMessengers({ folder, port })),
      );
      messengers.resolve(starting);
      return () => messengers.promise.then(({ close }) => close()).catch(() => undefined);
    },
  });
}

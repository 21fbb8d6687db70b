import type { TLSSocket } from "node:tls";
import { Agent, buildConnector, ProxyAgent, type Dispatcher } from "undici";
import type { CertificateVerifier } from "../../main/shell/loopbackCertificate.ts";

/** Lets the verifier accept a certificate that the usual verification refuses, before anything is sent. */
function verifyingConnector(verify: CertificateVerifier): buildConnector.connector {
  // A resumed session would present no certificate.
  const connect = buildConnector({ rejectUnauthorized: false, maxCachedSessions: 0 });
  return (options, callback) =>
    connect(options, (error, socket) => {
      if (error) return callback(error, null);
      const secure = socket as TLSSocket;
      if (options.protocol !== "https:" || secure.authorized) return callback(null, socket);
      const hostName = options.hostname.replace(/^\[|\]$/g, "");
      if (verify({ hostName, certificate: secure.getPeerCertificate().raw }) === "trust")
        return callback(null, socket);
      socket.destroy();
      callback(new Error(String(secure.authorizationError)), null);
    });
}

/** A connection pool of its own, through a proxy or direct. */
export function createDispatcher(proxy: string | undefined, verify?: CertificateVerifier): Dispatcher {
  // Many proxies allow tunnels only to the HTTPS port.
  if (proxy !== undefined) return new ProxyAgent({ uri: proxy, proxyTunnel: false });
  return new Agent(verify && { connect: verifyingConnector(verify) });
}

import { X509Certificate } from "node:crypto";
import { isIP } from "node:net";

export interface CertificateRequest {
  readonly hostName: string;
  /** The certificate that the server presented, as PEM text or DER bytes. */
  readonly certificate: string | Uint8Array;
}

export type CertificateDecision = "trust" | "default";
export type CertificateVerifier = (request: CertificateRequest) => CertificateDecision;

const LOOPBACK_HOSTS: readonly string[] = ["127.0.0.1", "localhost", "::1"];

/**
 * Lets a development build trust one self-signed certificate of a server on this machine, and leaves
 * every other decision to the usual verification.
 */
export function createDevelopmentLoopbackCertificateVerifier(
  pem: string,
  enabled: boolean,
  now: () => number = Date.now,
): CertificateVerifier {
  if (!enabled) return () => "default";
  const trusted = new X509Certificate(pem);
  const isTrusted = ({ hostName, certificate }: CertificateRequest): boolean => {
    if (trusted.ca || !LOOPBACK_HOSTS.includes(hostName)) return false;
    if (now() < trusted.validFromDate.getTime() || now() > trusted.validToDate.getTime()) return false;
    const covers = isIP(hostName)
      ? trusted.checkIP(hostName)
      : trusted.checkHost(hostName, { subject: "never" });
    return (
      covers !== undefined &&
      trusted.verify(trusted.publicKey) &&
      new X509Certificate(certificate).raw.equals(trusted.raw)
    );
  };
  return (request) => {
    try {
      return isTrusted(request) ? "trust" : "default";
    } catch {
      return "default";
    }
  };
}

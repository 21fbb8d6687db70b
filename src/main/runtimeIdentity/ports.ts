import type { RuntimeIdentityScope } from "./scope.ts";
import type { RuntimeRegistrationSecret } from "./secrets.ts";

/** A scope's signing key. The private half never leaves the handle. */
export interface MachineIdentity {
  readonly machineInstallationId: string;
  /** SHA-256 of the public key's DER bytes. */
  readonly scopedKeyId: string;
  readonly publicKey: string;
  readonly keyAlgorithm: "ECDSA_P256_SHA256" | "ED25519";
  sign(payload: string): Promise<string>;
}

export interface MachineIdentityStore {
  loadOrCreate(scope: RuntimeIdentityScope): Promise<MachineIdentity>;
  /** Moves a damaged installation file and a key that cannot be used aside, so that new ones are made. */
  quarantine?(scope: RuntimeIdentityScope): Promise<void>;
}

export interface RegistrationStore {
  load(scope: RuntimeIdentityScope): Promise<RuntimeRegistrationSecret | null>;
  save(scope: RuntimeIdentityScope, registration: RuntimeRegistrationSecret): Promise<void>;
  clear(scope: RuntimeIdentityScope): Promise<void>;
  /** Moves a damaged record aside. */
  quarantine?(scope: RuntimeIdentityScope): Promise<void>;
}

export interface AccessTokenSource {
  load(): Promise<string>;
}

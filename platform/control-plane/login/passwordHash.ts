import { randomBytes, scrypt, timingSafeEqual } from "node:crypto";

/** The scrypt work factor, a power of two. */
export const DEFAULT_PASSWORD_HASH_COST = 2 ** 15;
const BLOCK_SIZE = 8;
const PARALLELIZATION = 3;
const HASH_LENGTH = 32;

/** Off the event loop. Keyboards write the same character in several ways, which count as one. */
function derive(password: string, salt: Buffer, parameters: readonly number[]): Promise<Buffer> {
  const [cost = DEFAULT_PASSWORD_HASH_COST, blockSize = BLOCK_SIZE, parallelization = PARALLELIZATION] =
    parameters;
  const { promise, resolve, reject } = Promise.withResolvers<Buffer>();
  const options = { cost, blockSize, parallelization, maxmem: 256 * cost * blockSize };
  scrypt(password.normalize("NFKC"), salt, HASH_LENGTH, options, (failure, key) =>
    failure ? reject(failure) : resolve(key),
  );
  return promise;
}

/** The result includes its parameters, so it stays verifiable after the cost has been raised. */
export async function hashPassword(password: string, cost: number): Promise<string> {
  const salt = randomBytes(16);
  const hash = await derive(password, salt, [cost]);
  return [cost, BLOCK_SIZE, PARALLELIZATION, salt.toString("base64"), hash.toString("base64")].join("$");
}

/** Takes the same time without a password, so that timing does not reveal who has one. */
export async function isPassword(
  password: string,
  stored: string | undefined,
  cost: number,
): Promise<boolean> {
  const parts = stored?.split("$") ?? [];
  const [salt, hash] = parts.slice(3).map((part) => Buffer.from(part, "base64"));
  const derived = await derive(
    password,
    salt ?? randomBytes(16),
    stored === undefined ? [cost] : parts.slice(0, 3).map(Number),
  );
  return hash !== undefined && timingSafeEqual(derived, hash);
}

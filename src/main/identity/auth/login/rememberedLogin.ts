import type {
  LoginPolicy,
  RememberedLogin,
  RememberOptions,
} from "@corvane/client-sdk/passwordLogin/types.ts";

/** Keeps the last account name and its password for one control plane. */
export interface RememberedLoginStore {
  passwordAvailable(): Promise<boolean>;
  readAccount(): Promise<string | undefined>;
  /** Only the password of exactly this name. */
  readPassword(username: string): Promise<string | undefined>;
  /** Replaces all that was remembered; without a name and a password nothing is left. */
  save(username: string, rememberAccount: boolean, password?: string): Promise<void>;
  clear(removeAccount: boolean, removePassword: boolean): Promise<void>;
}

/** The remembered credentials that one login reads and writes. */
export interface LoginRemembrance {
  savedPassword(username: string): Promise<string | undefined>;
  keep(username: string, password: string): Promise<void>;
}

const allowsPasswordLogin = (policy: LoginPolicy | undefined): policy is LoginPolicy =>
  policy?.loginMethods.includes("ACCOUNT_PASSWORD") === true;

const rememberable = (policy: LoginPolicy | undefined) => ({
  account: allowsPasswordLogin(policy) && policy.rememberAccountEnabled !== false,
  password: allowsPasswordLogin(policy) && policy.rememberPasswordEnabled !== false,
});

/**
 * What this desktop remembers of the last login, as far as the newest login policy allows. Whoever is
 * overtaken by another policy or by an explicit clear neither gets nor keeps anything.
 */
export function createLoginMemory(
  rememberedLogin: RememberedLoginStore | undefined,
  fetchPolicy: () => Promise<LoginPolicy>,
) {
  let loginPolicy: LoginPolicy | undefined;
  let loginPolicyRequest = 0;
  let rememberedLoginGeneration = 0;

  async function loadLoginPolicy(): Promise<LoginPolicy> {
    loginPolicyRequest += 1;
    const request = loginPolicyRequest;
    loginPolicy = undefined;
    const policy = await fetchPolicy();
    if (request !== loginPolicyRequest) return policy;
    const { account, password } = rememberable(policy);
    if (!account || !password) await rememberedLogin?.clear(!account, !password).catch(() => undefined);
    if (request === loginPolicyRequest) loginPolicy = policy;
    return policy;
  }

  async function policyFor(remember: RememberOptions | undefined): Promise<LoginPolicy | undefined> {
    if (remember?.useSavedPassword) return loadLoginPolicy();
    if (!rememberedLogin || !(remember?.account || remember?.password)) return undefined;
    // The login itself doesn't need it.
    return loadLoginPolicy().catch(() => undefined);
  }

  async function readRememberedLogin(username?: string): Promise<RememberedLogin> {
    const policy = loginPolicy;
    const generation = rememberedLoginGeneration;
    if (!rememberedLogin || !allowsPasswordLogin(policy)) return {};
    const allowed = rememberable(policy);
    const account = allowed.account && username === undefined ? await rememberedLogin.readAccount() : "";
    const passwordAvailable = allowed.password && (await rememberedLogin.passwordAvailable());
    const name = account || username;
    const hasPassword =
      passwordAvailable && !!name && (await rememberedLogin.readPassword(name)) !== undefined;
    if (policy !== loginPolicy || generation !== rememberedLoginGeneration) return {};
    return { ...(account && { username: account }), passwordAvailable, hasPassword };
  }

  async function clearRememberedLogin(passwordOnly: boolean): Promise<void> {
    rememberedLoginGeneration += 1;
    await rememberedLogin?.clear(!passwordOnly, true);
  }

  /** Called before the sign-in request is sent to the control plane. */
  async function startLogin(remember: RememberOptions | undefined): Promise<LoginRemembrance> {
    const generation = rememberedLoginGeneration;
    const policy = await policyFor(remember);
    const allowed = rememberable(policy);
    const isCleared = () => generation !== rememberedLoginGeneration;
    const isNewest = () => policy !== undefined && policy === loginPolicy;
    return {
      async savedPassword(username) {
        if (!remember?.password || !allowed.password) return undefined;
        const password = await rememberedLogin?.readPassword(username).catch(() => undefined);
        return isNewest() && !isCleared() ? password : undefined;
      },
      async keep(username, password) {
        if (!remember || isCleared()) return;
        const forgets = !remember.account && !remember.password;
        if (!forgets && !isNewest()) return;
        const keptPassword = remember.password && allowed.password ? password : undefined;
        // The user stays signed in even if remembering the login fails.
        await rememberedLogin
          ?.save(username, remember.account && allowed.account, keptPassword)
          .catch(() => undefined);
      },
    };
  }

  return { loadLoginPolicy, readRememberedLogin, clearRememberedLogin, startLogin };
}

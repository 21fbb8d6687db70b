import { RESPONSE_TOO_LARGE } from "../agentRuntime/modelGateway.ts";
import type { ModelFailureCode } from "./modelFailures.ts";

/**
 * Providers agree on few statuses: an empty balance comes as 400, 402, 403 or 429. So what they say counts
 * first. The first match wins.
 */
const SIGNS: readonly (readonly [ModelFailureCode, RegExp])[] = [
  ["MODEL_ANSWER_TOO_LONG", new RegExp(RESPONSE_TOO_LARGE)],
  ["MODEL_SIGNED_OUT", /GATEWAY_(?:AUTH_REQUIRED|IDENTITY_CHANGED)/],
  ["MODEL_ACCESS_DENIED", /GATEWAY_(?:WORKSPACE|MODEL)_DENIED|MODEL_USAGE_DENIED/],
  ["MODEL_CALL_FROZEN", /GOVERNANCE_WORKSPACE_FROZEN/],
  ["MODEL_CALL_GUARDED", /GOVERNANCE_(?:ACTION_DENIED|APPROVAL_REQUIRED)/],
  ["MODEL_ADDRESS_INVALID", /MODEL_PROVIDER_MOVED/],
  ["MODEL_UNREACHABLE", /GATEWAY_(?:TIMEOUT|CONNECTION_FAILED|FAILED)|MODEL_PROVIDER_UNREACHABLE/],
  ["MODEL_USAGE_LIMITED", /(?:USAGE_LIMIT|QUOTA|BUDGET)_(?:EXCEEDED|REACHED|EXHAUSTED)|API usage limits/],
  [
    "MODEL_BALANCE_EMPTY",
    /insufficient.?(?:account.?)?(?:balance|quota|funds|credit)|balance is (?:too low|insufficient|not enough)|exceeded_current_quota|arrearage|account.?overdue|billing_error|余额不足|欠费/i,
  ],
  [
    "MODEL_CONVERSATION_TOO_LONG",
    /context.{0,20}(?:length|window|size)|maximum context|too many tokens|prompt is too long|(?:request|prompt) too (?:large|long)|request_too_large|MODEL_PROVIDER_INPUT_TOO_LONG|model token limit|input token count|range of input length|超长/i,
  ],
  [
    "MODEL_PICTURES_UNSUPPORTED",
    /(?:image|vision|multi-?modal).{0,60}(?:not? support|unsupported)|(?:not|n't) support.{0,40}(?:image|vision|multi-?modal)|no endpoints.{0,40}image|unknown variant .?image_url|不支持图/i,
  ],
  [
    "MODEL_KEY_REFUSED",
    /(?:invalid|incorrect|wrong|missing|expired).{0,20}api.?key|api.?key.{0,60}(?:invalid|incorrect|not valid|expired)|authentication.?(?:error|fail)|invalid.authentication|unauthori[sz]ed|token.invalid/i,
  ],
  [
    "MODEL_NOT_FOUND",
    /model.?not.?(?:found|exist|available)|not found the model|(?:unknown|invalid) model|model.{0,200}(?:not exist|not found|no longer|deprecated|retired|shut ?down)|模型不存在/i,
  ],
  [
    "MODEL_CONTENT_REFUSED",
    /content.?(?:filter|policy|management)|data.?inspection|sensitive.?content|inappropriate content|敏感内容/i,
  ],
  ["MODEL_OVERLOADED", /overloaded|service.?unavailable|server (?:is )?busy/i],
];

/** What a provider's own words say of why it refused; nothing where its status has to tell. */
export const modelRefusalIn = (said: string): ModelFailureCode | undefined =>
  SIGNS.find(([, pattern]) => pattern.test(said))?.[0];

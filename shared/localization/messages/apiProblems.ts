/*
 * The detail text for an unavailable service, which asks the reader to try again shortly.
 */
import { defineMessages } from "./define.ts";

export const apiProblemMessages = defineMessages({
  "api.problem.serviceUnavailable.detail": [
    "服务暂时不可用，请稍后重试。",
    "The service is unavailable. Try again in a moment.",
    "サービスを一時的に利用できません。しばらくしてからもう一度お試しください。",
    "서비스를 일시적으로 사용할 수 없습니다. 잠시 후 다시 시도하세요.",
  ],
});

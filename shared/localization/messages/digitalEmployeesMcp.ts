/*
 * What somebody must do before a connector can be used. Each text names one step, a key, an
 * authorization or the setup, so the choice among them has to match what is lacking.
 */
import { defineMessages } from "./define.ts";

export const digitalEmployeesMcpMessages = defineMessages({
  "digitalEmployees.mcp.keyRequired": [
    "请先为该连接器填写你的密钥。",
    "Enter your key for this connector first.",
    "先にこのコネクタのキーを入力してください。",
    "먼저 이 커넥터의 키를 입력하세요.",
  ],
  "digitalEmployees.mcp.authorizeRequired": [
    "请先授权该连接器。",
    "Authorize this connector first.",
    "先にこのコネクタを認可してください。",
    "먼저 이 커넥터를 인증하세요.",
  ],
  "digitalEmployees.mcp.configureRequired": [
    "请先完成该连接器的配置。",
    "Finish setting up this connector first.",
    "先にこのコネクタの設定を完了してください。",
    "먼저 이 커넥터 설정을 완료하세요.",
  ],
});

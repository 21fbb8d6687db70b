/*
 * Texts for a list of connectors: its label, its empty state and two reasons why a chosen
 * connector can't be used.
 */
import { defineMessages } from "./define.ts";

/**
 * `credentialError` is narrower than `runtimeError`: it is for an environment variable that isn't
 * set on this computer, and its way out is to enter the value in the connector.
 */
export const connectorsWorkbenchMessages = defineMessages({
  "connectors.workbench.label": ["连接器", "Connectors", "コネクタ", "커넥터"],
  "connectors.workbench.empty": [
    "还没有可用的连接器",
    "No connectors available",
    "利用できるコネクタはありません",
    "사용할 수 있는 커넥터가 없습니다",
  ],
  "connectors.workbench.runtimeError": [
    "所选连接器不可用，请检查后重试。",
    "A selected connector is unavailable. Check it and try again.",
    "選択したコネクタを利用できません。確認してもう一度お試しください。",
    "선택한 커넥터를 사용할 수 없습니다. 확인 후 다시 시도하세요.",
  ],
  "connectors.workbench.credentialError": [
    "有连接器使用的环境变量在这台电脑上未设置。请在连接器中直接填写该值。",
    "A connector takes a variable that isn't set on this computer. Enter the value in the connector instead.",
    "コネクタが使う環境変数がこのコンピューターに設定されていません。値をコネクタに直接入力してください。",
    "커넥터가 사용하는 환경 변수가 이 컴퓨터에 설정되어 있지 않습니다. 값을 커넥터에 직접 입력하세요.",
  ],
});

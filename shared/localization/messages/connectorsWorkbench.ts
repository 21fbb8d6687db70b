import { defineMessages } from "./define.ts";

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
    "连接器的凭据不可用，请重新授权。",
    "A connector's credentials are unavailable. Authorize it again.",
    "コネクタの認証情報を利用できません。再認可してください。",
    "커넥터 자격 증명을 사용할 수 없습니다. 다시 인증하세요.",
  ],
});

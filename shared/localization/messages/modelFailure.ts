import { defineMessages } from "./define.ts";

/** What to do when a model gives no answer, by failure code. */
export const modelFailureMessages = defineMessages({
  "modelFailure.MODEL_ACCESS_DENIED": [
    "请改用其他模型，或向管理员申请权限：当前账户无权使用此模型。",
    "Choose another model or ask an administrator for access: this one may not be used here.",
    "別のモデルを選ぶか、管理者に権限を依頼してください。このモデルは利用を許可されていません。",
    "다른 모델을 선택하거나 관리자에게 권한을 요청하세요. 이 모델은 사용이 허용되지 않았습니다.",
  ],
  "modelFailure.MODEL_ADDRESS_INVALID": [
    "请在模型设置中检查服务商的地址：该地址没有提供对话服务。",
    "Check the provider's address in the model settings: no chat service answers there.",
    "モデル設定でプロバイダーのアドレスを確認してください。そのアドレスにはチャットサービスがありません。",
    "모델 설정에서 제공업체 주소를 확인하세요. 해당 주소에 대화 서비스가 없습니다.",
  ],
  "modelFailure.MODEL_ANSWER_BROKEN_OFF": [
    "请把任务拆小后重试，或检查网络和代理：模型的回答多次中途断开。",
    "Ask for smaller parts, or check the network and its proxy: the model's answer broke off again and again.",
    "作業を小さく分けるか、ネットワークとプロキシを確認してください。モデルの回答が何度も途中で切れました。",
    "작업을 더 작게 나누거나 네트워크와 프록시를 확인하세요. 모델의 답변이 계속 도중에 끊겼습니다.",
  ],
  "modelFailure.MODEL_ANSWER_EMPTY": [
    "请重试或改用其他模型：模型没有给出回答。",
    "Try again or choose another model: this one gave no answer.",
    "もう一度試すか、別のモデルを選んでください。モデルから回答がありませんでした。",
    "다시 시도하거나 다른 모델을 선택하세요. 모델이 답변하지 않았습니다.",
  ],
  "modelFailure.MODEL_ANSWER_TOO_LONG": [
    "请把任务拆小后重试：模型的回答过长，无法接收。",
    "Ask for smaller parts: the model's answer was too long to receive.",
    "作業を小さく分けてお試しください。モデルの回答が長すぎて受信できませんでした。",
    "작업을 더 작게 나누어 다시 시도하세요. 모델의 답변이 너무 길어 받을 수 없습니다.",
  ],
  "modelFailure.MODEL_BALANCE_EMPTY": [
    "请为模型服务商的账户充值，或改用其他模型：账户余额不足。",
    "Top up the account with the model provider, or choose another model: its balance is used up.",
    "モデルプロバイダーのアカウントに残高を追加するか、別のモデルを選んでください。残高が不足しています。",
    "모델 제공업체 계정을 충전하거나 다른 모델을 선택하세요. 잔액이 부족합니다.",
  ],
  "modelFailure.MODEL_CALL_FROZEN": [
    "请稍后再试：管理员已冻结此工作空间的所有智能体。",
    "Try again later: an administrator has frozen all agents of this workspace.",
    "しばらくしてからもう一度お試しください。管理者がこのワークスペースのエージェントをすべて停止しています。",
    "나중에 다시 시도하세요. 관리자가 이 워크스페이스의 모든 에이전트를 정지했습니다.",
  ],
  "modelFailure.MODEL_CALL_GUARDED": [
    "请改用其他模型，或去掉消息和文件中的敏感内容：工作空间的安全护栏拒绝了这次调用。",
    "Choose another model, or leave sensitive content out: this workspace's guardrails refused the call.",
    "別のモデルを選ぶか、機密情報を除いてください。ワークスペースのガードレールがこの呼び出しを拒否しました。",
    "다른 모델을 선택하거나 민감한 내용을 빼세요. 워크스페이스의 가드레일이 이 호출을 거부했습니다.",
  ],
  "modelFailure.MODEL_CONTENT_REFUSED": [
    "请换一种说法再试：模型服务商的内容规则拦截了这次请求。",
    "Put it differently and try again: the provider's content rules stopped this request.",
    "言い方を変えてお試しください。モデルプロバイダーのコンテンツ規則によりリクエストが止められました。",
    "다르게 표현해 다시 시도하세요. 모델 제공업체의 콘텐츠 규칙이 요청을 막았습니다.",
  ],
  "modelFailure.MODEL_CONVERSATION_TOO_LONG": [
    "请发送 /compact 整理对话后再继续：对话超出了模型能读取的长度。",
    "Send /compact to condense the conversation, then go on: it is longer than the model can read.",
    "/compact を送って会話を整理してから続けてください。モデルが読める長さを超えています。",
    "/compact를 보내 대화를 정리한 뒤 계속하세요. 모델이 읽을 수 있는 길이를 넘었습니다.",
  ],
  "modelFailure.MODEL_KEY_REFUSED": [
    "请在模型设置中更换 API 密钥，或请管理员更换：服务商拒绝了当前的密钥。",
    "Enter a valid API key in the model settings, or ask an administrator to: the provider refused the current one.",
    "モデル設定で有効な API キーを入力するか、管理者に依頼してください。現在のキーはプロバイダーに拒否されました。",
    "모델 설정에서 유효한 API 키를 입력하거나 관리자에게 요청하세요. 제공업체가 현재 키를 거부했습니다.",
  ],
  "modelFailure.MODEL_NOT_FOUND": [
    "请改用其他模型：服务商没有此模型，或已将其下线。",
    "Choose another model: the provider doesn't know this one, or has retired it.",
    "別のモデルを選んでください。プロバイダーにこのモデルがないか、提供が終了しています。",
    "다른 모델을 선택하세요. 제공업체에 이 모델이 없거나 제공이 종료되었습니다.",
  ],
  "modelFailure.MODEL_OVERLOADED": [
    "请过几分钟再试，或改用其他模型：模型服务商目前过载或出现故障。",
    "Try again in a few minutes, or choose another model: the provider is overloaded or out of order.",
    "数分後にもう一度試すか、別のモデルを選んでください。プロバイダーが混雑しているか、障害が起きています。",
    "몇 분 뒤 다시 시도하거나 다른 모델을 선택하세요. 제공업체가 과부하이거나 장애가 있습니다.",
  ],
  "modelFailure.MODEL_PICTURES_UNSUPPORTED": [
    "如需查看图片，请改用支持视觉的模型：当前模型未接受图片。",
    "Choose a model with vision to have pictures looked at: this one doesn't take them.",
    "画像を見せるには、画像に対応したモデルを選んでください。現在のモデルは画像を受け付けません。",
    "이미지를 보여 주려면 비전을 지원하는 모델을 선택하세요. 현재 모델은 이미지를 받지 않습니다.",
  ],
  "modelFailure.MODEL_RATE_LIMITED": [
    "请稍后再试，或改用其他模型：服务商暂时不再接受更多请求。",
    "Try again a little later, or choose another model: the provider takes no more requests for now.",
    "しばらくしてからもう一度試すか、別のモデルを選んでください。プロバイダーがこれ以上のリクエストを受け付けていません。",
    "잠시 후 다시 시도하거나 다른 모델을 선택하세요. 제공업체가 지금은 요청을 더 받지 않습니다.",
  ],
  "modelFailure.MODEL_REQUEST_REFUSED": [
    "请重试或改用其他模型：模型服务商未能处理这次请求。",
    "Try again or choose another model: the provider couldn't process this request.",
    "もう一度試すか、別のモデルを選んでください。プロバイダーがリクエストを処理できませんでした。",
    "다시 시도하거나 다른 모델을 선택하세요. 제공업체가 요청을 처리하지 못했습니다.",
  ],
  "modelFailure.MODEL_SIGNED_OUT": [
    "请重新登录后继续：登录已失效。",
    "Sign in again to go on: your session has ended.",
    "もう一度サインインしてから続けてください。セッションが終了しました。",
    "다시 로그인한 뒤 계속하세요. 세션이 종료되었습니다.",
  ],
  "modelFailure.MODEL_UNREACHABLE": [
    "请检查网络后重试：暂时无法连接模型。",
    "Check the network, then try again: the model can't be reached right now.",
    "ネットワークを確認してから、もう一度お試しください。モデルに接続できません。",
    "네트워크를 확인한 뒤 다시 시도하세요. 지금은 모델에 연결할 수 없습니다.",
  ],
  "modelFailure.MODEL_USAGE_LIMITED": [
    "请等待额度恢复，或请管理员提高上限：模型用量已达上限。",
    "Wait until more is available, or ask an administrator for a higher limit: the model usage limit is reached.",
    "利用枠が戻るのを待つか、管理者に上限の引き上げを依頼してください。モデルの利用上限に達しました。",
    "한도가 회복될 때까지 기다리거나 관리자에게 한도 상향을 요청하세요. 모델 사용 한도에 도달했습니다.",
  ],

  "modelFailure.inputTooLong": [
    "请减少交给模型的文字，或改用能读取更长内容的模型：这次的内容太长了。",
    "Give the model less text at a time, or choose one that reads more: this was too long for it.",
    "モデルに渡す文章を減らすか、より長く読めるモデルを選んでください。今回の内容は長すぎました。",
    "모델에 전달하는 글을 줄이거나 더 길게 읽을 수 있는 모델을 선택하세요. 이번 내용은 너무 길었습니다.",
  ],
  "modelFailure.answerCutOff": [
    "请缩小要求，或调高回答长度上限：模型的回答没有写完就被截断了。",
    "Ask for less, or allow longer answers: the model's answer was cut off.",
    "依頼を小さくするか、回答の長さの上限を上げてください。モデルの回答が途中で切れました。",
    "요청을 줄이거나 답변 길이 한도를 늘리세요. 모델의 답변이 도중에 잘렸습니다.",
  ],
  "modelFailure.answerInvalid": [
    "请重试或改用其他模型：模型的回答不符合要求的格式。",
    "Try again or choose another model: the answer didn't have the form that was asked for.",
    "もう一度試すか、別のモデルを選んでください。回答が求められた形式になっていませんでした。",
    "다시 시도하거나 다른 모델을 선택하세요. 답변이 요청한 형식이 아니었습니다.",
  ],

  "modelFailure.waiting.MODEL_OVERLOADED": [
    "模型服务商繁忙，正在等待",
    "Waiting: the model provider is busy",
    "モデルプロバイダーの混雑が収まるのを待っています",
    "모델 제공업체가 혼잡하여 대기 중",
  ],
  "modelFailure.waiting.MODEL_RATE_LIMITED": [
    "已达服务商的请求频率上限，正在等待",
    "Waiting: the provider's rate limit is reached",
    "プロバイダーのリクエスト上限に達したため待っています",
    "제공업체의 요청 한도에 도달해 대기 중",
  ],
  "modelFailure.waiting.MODEL_UNREACHABLE": [
    "正在重新连接模型",
    "Reconnecting to the model",
    "モデルに再接続しています",
    "모델에 다시 연결하는 중",
  ],
  "modelFailure.until": [
    "服务商要求等到 {time}。",
    "The provider asks to wait until {time}.",
    "プロバイダーは {time} まで待つよう求めています。",
    "제공업체가 {time}까지 기다리도록 요청했습니다.",
  ],
  "modelFailure.retryIn": [
    "{duration}后重试",
    "next try in {duration}",
    "{duration}後に再試行",
    "{duration} 후 재시도",
  ],
  "modelFailure.waited": [
    "等待模型服务商",
    "Waited for the model provider",
    "モデルプロバイダーを待機",
    "모델 제공업체 대기",
  ],
  "modelFailure.retrying": ["正在重试", "trying now", "再試行中", "재시도 중"],
});

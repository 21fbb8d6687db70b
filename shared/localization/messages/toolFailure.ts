import { defineMessages } from "./define.ts";

/** Why an agent's tool call failed, by failure code. */
export const toolFailureMessages = defineMessages({
  "toolFailure.TOOL_ACCESS_DENIED": [
    "系统不允许访问该文件或文件夹。",
    "The system denied access to this file or folder.",
    "このファイルまたはフォルダーへのアクセスがシステムに拒否されました。",
    "시스템이 이 파일 또는 폴더에 대한 접근을 거부했습니다.",
  ],
  "toolFailure.TOOL_CANCELLED": [
    "此步骤已停止。",
    "This step was stopped.",
    "この手順は停止されました。",
    "이 단계가 중지되었습니다.",
  ],
  "toolFailure.TOOL_DISK_FULL": [
    "磁盘空间不足。",
    "The disk is full.",
    "ディスクの空き容量が足りません。",
    "디스크 공간이 부족합니다.",
  ],
  "toolFailure.TOOL_FAILED": [
    "此步骤未能完成。",
    "This step could not be completed.",
    "この手順を完了できませんでした。",
    "이 단계를 완료하지 못했습니다.",
  ],
  "toolFailure.TOOL_FILE_CHANGED": [
    "尚未读取该文件的最新内容，因此未作改动。",
    "The file's current content had not been read, so it was left unchanged.",
    "ファイルの最新の内容をまだ読んでいないため、変更しませんでした。",
    "파일의 최신 내용을 읽지 않아 변경하지 않았습니다.",
  ],
  "toolFailure.TOOL_FILE_NOT_FOUND": [
    "找不到该文件或文件夹。",
    "The file or folder was not found.",
    "ファイルまたはフォルダーが見つかりません。",
    "파일 또는 폴더를 찾을 수 없습니다.",
  ],
  "toolFailure.TOOL_FILE_NOT_TEXT": [
    "该文件无法作为文本处理。",
    "The file cannot be handled as text.",
    "このファイルはテキストとして扱えません。",
    "이 파일은 텍스트로 처리할 수 없습니다.",
  ],
  "toolFailure.TOOL_FILE_TOO_LARGE": [
    "文件过大。",
    "The file is too large.",
    "ファイルが大きすぎます。",
    "파일이 너무 큽니다.",
  ],
  "toolFailure.TOOL_INPUT_INVALID": [
    "智能体提供的参数无效。",
    "The agent's input for this tool was invalid.",
    "エージェントが指定した入力が正しくありません。",
    "에이전트가 지정한 입력이 올바르지 않습니다.",
  ],
  "toolFailure.TOOL_NOT_A_FILE": [
    "该路径不是普通文件。",
    "The path is not a regular file.",
    "このパスは通常のファイルではありません。",
    "이 경로는 일반 파일이 아닙니다.",
  ],
  "toolFailure.TOOL_PASSAGE_AMBIGUOUS": [
    "要修改的内容在文件中出现了多次。",
    "The text to replace occurs more than once in the file.",
    "置換するテキストがファイル内に複数あります。",
    "바꿀 텍스트가 파일에 여러 번 나옵니다.",
  ],
  "toolFailure.TOOL_PASSAGE_NOT_FOUND": [
    "文件中没有要修改的内容。",
    "The text to replace is not in the file.",
    "置換するテキストがファイル内にありません。",
    "바꿀 텍스트가 파일에 없습니다.",
  ],
  "toolFailure.TOOL_PATH_PROTECTED": [
    "不能删除任务文件夹或用户主目录。",
    "The task's folder and your home folder cannot be deleted.",
    "タスクのフォルダーやホームフォルダーは削除できません。",
    "작업 폴더나 홈 폴더는 삭제할 수 없습니다.",
  ],
  "toolFailure.TOOL_PERMISSION_DENIED": [
    "此操作未获允许。",
    "This action was not allowed.",
    "この操作は許可されませんでした。",
    "이 작업은 허용되지 않았습니다.",
  ],
  "toolFailure.TOOL_SCREEN_UNAVAILABLE": [
    "当前界面无法执行此操作。",
    "The screen cannot do this right now.",
    "現在の画面ではこの操作を実行できません。",
    "현재 화면에서는 이 작업을 할 수 없습니다.",
  ],
  "toolFailure.TOOL_SKILL_UNAVAILABLE": [
    "该技能不存在或已关闭。",
    "The skill does not exist or is switched off.",
    "このスキルは存在しないか、オフになっています。",
    "이 스킬은 없거나 꺼져 있습니다.",
  ],
  "toolFailure.TOOL_UNKNOWN": [
    "智能体调用了当前不可用的工具。",
    "The agent called a tool that is not available here.",
    "エージェントが利用できないツールを呼び出しました。",
    "에이전트가 사용할 수 없는 도구를 호출했습니다.",
  ],
  "toolFailure.TOOL_VISION_UNAVAILABLE": [
    "没有可以识别图片的模型。",
    "No model that can read images is available.",
    "画像を読み取れるモデルがありません。",
    "이미지를 읽을 수 있는 모델이 없습니다.",
  ],
  "toolFailure.TOOL_MODEL_DENIED": [
    "您没有使用该模型的权限。",
    "You may not use the model for this.",
    "このモデルを使用する権限がありません。",
    "이 모델을 사용할 권한이 없습니다.",
  ],
  "toolFailure.TOOL_MODEL_NOT_CONFIGURED": [
    "还没有配置所需的模型。管理员可在“设置 → AI 模型”中添加。",
    "No model is set up for this. An administrator can add one under Settings → AI models.",
    "必要なモデルが設定されていません。管理者が「設定 → AI モデル」で追加できます。",
    "필요한 모델이 설정되지 않았습니다. 관리자가 “설정 → AI 모델”에서 추가할 수 있습니다.",
  ],
  "toolFailure.TOOL_WEB_ADDRESS_DENIED": [
    "只能读取公开网址，不能读取本机或内网地址。",
    "Only public addresses can be read, none on this computer or its network.",
    "公開されたアドレスだけを読み取れます。このコンピューターや社内ネットワークは対象外です。",
    "공개 주소만 읽을 수 있으며 이 컴퓨터나 내부 네트워크는 읽을 수 없습니다.",
  ],
  "toolFailure.TOOL_WEB_SEARCH_FAILED": [
    "搜索服务没有返回结果。管理员可在“设置 → 联网搜索”中测试。",
    "The search service failed. An administrator can test it under Settings → Web search.",
    "検索サービスでエラーが発生しました。管理者が「設定 → ウェブ検索」でテストできます。",
    "검색 서비스에 실패했습니다. 관리자가 “설정 → 웹 검색”에서 테스트할 수 있습니다.",
  ],
  "toolFailure.TOOL_WEB_SEARCH_NOT_CONFIGURED": [
    "这台电脑还没有配置搜索服务。管理员可在“设置 → 联网搜索”中添加。",
    "No search service is set up on this computer. An administrator can add one under Settings → Web search.",
    "このコンピューターには検索サービスが設定されていません。管理者が「設定 → ウェブ検索」で追加できます。",
    "이 컴퓨터에 검색 서비스가 설정되지 않았습니다. 관리자가 “설정 → 웹 검색”에서 추가할 수 있습니다.",
  ],
  "toolFailure.TOOL_WEB_UNREACHABLE": [
    "无法访问该网址。",
    "The address could not be reached.",
    "このアドレスにアクセスできませんでした。",
    "이 주소에 접근할 수 없습니다.",
  ],
});

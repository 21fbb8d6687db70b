import { defineMessages } from "./define.ts";

/** What an execution's own log says about failures and interruptions. */
export const executionStatusMessages = defineMessages({
  "executionStatus.waitsForAdministrator": [
    "等待管理员审批",
    "Waiting for an administrator's approval",
    "管理者の承認を待っています",
    "관리자 승인을 기다리는 중",
  ],
  "executionStatus.loginsNotAgreed": [
    "其他人也能看到结果，而这次运行中无法询问你是否允许使用你的登录。自动化可以在其设置中允许。",
    "Others read the result, and nobody can be asked during this run whether it may use your logins. Automations can be allowed to in their form.",
    "結果はほかの人も読めます。この実行中は、あなたのログインを使ってよいか確認できません。オートメーションの場合は設定で許可できます。",
    "다른 사람도 결과를 읽을 수 있으며, 이 실행 중에는 내 로그인을 사용해도 되는지 물어볼 수 없습니다. 자동화라면 설정에서 허용할 수 있습니다.",
  ],
  "executionStatus.ownLogins": [
    "允许智能体使用只有你的登录和密钥才能打开的内容吗？",
    "Let the agent use what only your own logins and keys open?",
    "あなたのログインやキーでしか開けない内容を、エージェントが使うことを許可しますか？",
    "내 로그인과 키로만 열 수 있는 내용을 에이전트가 사용하도록 허용할까요?",
  ],
  "executionStatus.stepRefused": [
    "工作空间的安全护栏不允许这一步。",
    "This workspace's guardrails don't allow this step.",
    "このワークスペースのガードレールでは、この操作は許可されていません。",
    "이 워크스페이스의 가드레일에서 허용하지 않는 단계입니다.",
  ],
  "executionStatus.stepNeedsAdministrator": [
    "这一步需要管理员审批，而这里没有人可以等待审批。",
    "This step needs an administrator's approval, and here nobody can wait for one.",
    "この操作には管理者の承認が必要ですが、ここでは承認を待てません。",
    "이 단계에는 관리자 승인이 필요하지만 여기서는 승인을 기다릴 수 없습니다.",
  ],
  "executionStatus.stepNeedsColleague": [
    "这一步需要由任务发起人以外的管理员审批，而此工作空间没有其他管理员。",
    "Only an administrator other than whoever asked for the task can allow this step, and this workspace has no other.",
    "この操作を許可できるのは、タスクを依頼した本人以外の管理者だけですが、このワークスペースにはほかに管理者がいません。",
    "이 단계는 작업을 요청한 사람이 아닌 관리자만 허용할 수 있는데 이 워크스페이스에는 다른 관리자가 없습니다.",
  ],
  "executionStatus.stepTooLong": [
    "这一步太长，无法完整展示，因此无人可以批准。请拆成更小的步骤。",
    "Nobody can approve this step: it is too long to be shown in full. It takes smaller steps.",
    "長すぎて全体を表示できないため、この操作は誰も承認できません。小さな操作に分ける必要があります。",
    "너무 길어 전체를 표시할 수 없으므로 아무도 이 단계를 승인할 수 없습니다. 더 작은 단계로 나눠야 합니다.",
  ],
  "executionStatus.EXECUTION_AGENT_FAILED": [
    "智能体未能完成任务。",
    "The agent could not finish the task.",
    "エージェントはタスクを完了できませんでした。",
    "에이전트가 작업을 완료하지 못했습니다.",
  ],
  "executionStatus.EXECUTION_LEASE_LOST": [
    "执行被中断。重试前请检查已完成的内容。",
    "The execution was interrupted. Check what it has already done before you retry.",
    "実行が中断されました。再試行の前に、実行済みの内容を確認してください。",
    "실행이 중단되었습니다. 다시 시도하기 전에 이미 수행된 내용을 확인하세요.",
  ],
  "executionStatus.EXECUTION_MODEL_UNAVAILABLE": [
    "所选模型在此工作空间不可用。请选择其他模型。",
    "The selected model is not available in this workspace. Choose another one.",
    "選択したモデルはこのワークスペースでは利用できません。別のモデルを選んでください。",
    "선택한 모델은 이 워크스페이스에서 사용할 수 없습니다. 다른 모델을 선택하세요.",
  ],
  "executionStatus.EXECUTION_OUTPUT_DELIVERY_FAILED": [
    "结果文件未能上传。请检查网络后重试。",
    "The resulting files could not be uploaded. Check the network, then try again.",
    "成果物のファイルをアップロードできませんでした。ネットワークを確認してから、もう一度お試しください。",
    "결과 파일을 업로드하지 못했습니다. 네트워크를 확인한 뒤 다시 시도하세요.",
  ],
  "executionStatus.EXECUTION_PREPARATION_FAILED": [
    "未能准备任务所需的文件或工具。请检查它们是否仍然可用，然后重试。",
    "The task's files or tools could not be prepared. Check that they are still there, then try again.",
    "タスクに必要なファイルまたはツールを準備できませんでした。まだ利用できるか確認してから、もう一度お試しください。",
    "작업에 필요한 파일 또는 도구를 준비하지 못했습니다. 아직 사용할 수 있는지 확인한 뒤 다시 시도하세요.",
  ],
  "executionStatus.EXECUTION_MCP_WORKBENCH_CONFIGURATION_REQUIRED": [
    "有连接器使用了本机环境变量，只能在对话中使用。请在连接器中直接填写该值。",
    "A connector takes one of this computer's variables, which only conversations can read. Enter the value in the connector instead.",
    "コネクタがこのコンピューターの環境変数を使っていますが、これは会話でのみ読み取れます。値をコネクタに直接入力してください。",
    "커넥터가 이 컴퓨터의 환경 변수를 사용하지만 대화에서만 읽을 수 있습니다. 값을 커넥터에 직접 입력하세요.",
  ],
  "executionStatus.GOVERNANCE_ACTION_DENIED": [
    "工作空间的安全护栏不允许此智能体在后台运行。",
    "The workspace's guardrails don't let this agent work in the background.",
    "ワークスペースのガードレールにより、このエージェントはバックグラウンドで実行できません。",
    "워크스페이스의 가드레일이 이 에이전트의 백그라운드 실행을 허용하지 않습니다.",
  ],
  "executionStatus.RUDUZOROR_MCP_HOST_REQUIRED": [
    "有连接器只能在其所有者自己的对话中使用。",
    "A connector works only in its owner's own conversations.",
    "所有者自身の会話でのみ使えるコネクタがあります。",
    "소유자 본인의 대화에서만 사용할 수 있는 커넥터가 있습니다.",
  ],
  "executionStatus.RUDUZOROR_MCP_USER_KEY_REQUIRED": [
    "有连接器需要你自己的密钥。请在数字员工的“工具”页填写。",
    "A connector needs your own key. Enter it on the employee's Tools tab.",
    "コネクタにはご自身のキーが必要です。デジタル社員の「ツール」タブで入力してください。",
    "커넥터에 본인의 키가 필요합니다. 디지털 직원의 도구 탭에서 입력하세요.",
  ],
  "executionStatus.EXECUTION_QUEUE_TIMEOUT": [
    "没有电脑及时接手此任务。请确认桌面端已运行。",
    "No computer picked up the task in time. Make sure the desktop app is running.",
    "時間内にタスクを引き受けるコンピューターがありませんでした。デスクトップアプリが起動しているか確認してください。",
    "제시간에 작업을 맡은 컴퓨터가 없습니다. 데스크톱 앱이 실행 중인지 확인하세요.",
  ],
  "executionStatus.EXECUTION_RESPONSE_TIMEOUT": [
    "智能体的问题未及时得到回复。如仍需要，请重新运行。",
    "The agent's question was not answered in time. Run it again if you still need it.",
    "エージェントの質問に期限内の回答がありませんでした。必要であれば、もう一度実行してください。",
    "에이전트의 질문에 제때 답변하지 않았습니다. 필요하면 다시 실행하세요.",
  ],
  "executionStatus.EXECUTION_TIMEOUT": [
    "执行超出了时间限制。请把任务拆小后重试。",
    "The execution exceeded its time limit. Try again with less to do.",
    "実行が制限時間を超えました。作業を小さくして、もう一度お試しください。",
    "실행이 제한 시간을 초과했습니다. 작업을 줄여 다시 시도하세요.",
  ],
  "executionStatus.TASK_BLOCKED": [
    "任务受阻。请补充说明后重试。",
    "The task is blocked. Say how it should go on, then try again.",
    "タスクを続行できません。進め方を書き足して、もう一度お試しください。",
    "작업을 계속할 수 없습니다. 어떻게 진행할지 적은 뒤 다시 시도하세요.",
  ],
  "executionStatus.ENOSPC": [
    "执行任务的电脑磁盘已满。请腾出空间后重试。",
    "The disk of the computer that does the work is full. Free some space, then try again.",
    "作業を行うコンピューターのディスクがいっぱいです。空き容量を増やして、もう一度お試しください。",
    "작업을 실행하는 컴퓨터의 디스크가 가득 찼습니다. 공간을 확보한 뒤 다시 시도하세요.",
  ],
  "executionStatus.restarted": [
    "执行被中断，正在重新开始。",
    "The execution was interrupted and is starting over.",
    "実行が中断されたため、最初からやり直します。",
    "실행이 중단되어 처음부터 다시 시작합니다.",
  ],
  "executionStatus.forbidden": [
    "工作空间的安全护栏不允许上传以下文件，它们仍保留在 {folder}：{names}",
    "This workspace's guardrails don't allow these files to be uploaded. They remain in {folder}: {names}",
    "ワークスペースのガードレールにより次のファイルはアップロードできず、{folder} に残っています：{names}",
    "이 워크스페이스의 가드레일에서 업로드를 허용하지 않아 다음 파일은 {folder}에 남아 있습니다: {names}",
  ],
  "executionStatus.undelivered": [
    "以下文件因数量或大小超限未上传，仍保留在 {folder}：{names}",
    "These files exceeded the upload limits and remain in {folder}: {names}",
    "次のファイルは上限を超えたためアップロードされず、{folder} に残っています：{names}",
    "다음 파일은 한도를 초과하여 업로드되지 않았으며 {folder}에 남아 있습니다: {names}",
  ],
});

/*
 * Words the settings for letting agents search the web, in Chinese, English, Japanese and Korean
 * order. The texts cover two sources, search services with a key and custom connections, and state
 * the rules a person needs: a key serves the computer where it was entered, and custom connections
 * are tried first. These sentences describe behaviour, so they have to change along with it.
 */
import { defineMessages, OPERATION_FAILED } from "./define.ts";

/**
 * keyElsewhere explains the less obvious case: entering the same key here adds this computer,
 * while a different key stops searches on the other one until it is entered there too.
 * operationFailed takes its whole entry from the shared OPERATION_FAILED, so a change to that
 * constant shows up here as well. The two texts for custom services keep {status} in every
 * language; with 429 the English one ends in "(HTTP 429)". They stay apart because a used-up quota
 * and a rejected request call for different remedies.
 */
export const settingsWebSearchMessages = defineMessages({
  "settings.webSearch.description": [
    "让智能体在网上搜索最新信息。",
    "Let agents search the web for current information.",
    "エージェントがウェブで最新の情報を検索できるようにします。",
    "에이전트가 웹에서 최신 정보를 검색할 수 있게 합니다.",
  ],
  "settings.webSearch.services": ["搜索服务", "Search services", "検索サービス", "검색 서비스"],
  "settings.webSearch.keyLocation": [
    "密钥在哪台电脑上填写，就供那台电脑上的智能体使用。",
    "A key serves the agents on the computer where it was entered.",
    "キーは、入力したコンピューター上のエージェントが使います。",
    "키는 입력한 컴퓨터의 에이전트가 사용합니다.",
  ],
  "settings.webSearch.noKey": ["尚未填写密钥", "No key yet", "キーは未入力です", "아직 키가 없습니다"],
  "settings.webSearch.notHere": [
    "不在这台电脑上",
    "Not on this computer",
    "このコンピューターにはありません",
    "이 컴퓨터에 없음",
  ],
  "settings.webSearch.enterKey": ["填写密钥", "Enter key", "キーを入力", "키 입력"],
  "settings.webSearch.keyElsewhere": [
    "密钥是在另一台电脑上填写的。在此填写同一个密钥，这台电脑上的智能体也能搜索。若填写其他密钥，那台电脑也要填写后才能继续搜索。",
    "It was entered on another computer. Enter the same key so that agents on this one can search, too. A different key stops searches there until it's entered there as well.",
    "別のコンピューターで入力されたキーです。同じキーを入力すると、このコンピューターのエージェントも検索できます。別のキーを入力すると、元のコンピューターではそのキーを入力するまで検索できなくなります。",
    "다른 컴퓨터에서 입력한 키입니다. 같은 키를 입력하면 이 컴퓨터의 에이전트도 검색할 수 있습니다. 다른 키를 입력하면 그 컴퓨터에서는 그 키를 입력할 때까지 검색할 수 없습니다.",
  ],
  "settings.webSearch.connections": ["自定义连接", "Custom connections", "カスタム接続", "사용자 지정 연결"],
  "settings.webSearch.connectionsHint": [
    "智能体会先尝试这些连接。",
    "Agents try these first.",
    "エージェントはこちらを先に試します。",
    "에이전트가 이 연결을 먼저 시도합니다.",
  ],
  "settings.webSearch.noConnections": [
    "还没有自定义连接。可以添加 Tavily、Exa 等协议的服务。",
    "None yet. Add a service that speaks Tavily's, Exa's or another supported protocol.",
    "まだありません。Tavily や Exa などのプロトコルのサービスを追加できます。",
    "아직 없습니다. Tavily, Exa 등의 프로토콜을 쓰는 서비스를 추가하세요.",
  ],
  "settings.webSearch.protocol": ["协议", "Protocol", "プロトコル", "프로토콜"],
  "settings.webSearch.baseUrlHint": [
    "服务的根地址，或完整的搜索接口地址。",
    "The service's origin, or its whole search endpoint.",
    "サービスのオリジン、または検索エンドポイント全体。",
    "서비스의 루트 주소 또는 전체 검색 엔드포인트입니다.",
  ],
  "settings.webSearch.modelHint": [
    "执行搜索的模型，留空则使用常用模型。",
    "The model that searches; leave empty for the usual one.",
    "検索に使うモデル。空欄の場合は標準のモデルです。",
    "검색에 쓸 모델입니다. 비워 두면 기본 모델을 사용합니다.",
  ],
  "settings.webSearch.operationFailed": OPERATION_FAILED,
  "settings.webSearch.customQuotaUnavailable": [
    "搜索服务的额度不足（HTTP {status}）。",
    "The search service has no quota left (HTTP {status}).",
    "検索サービスの利用枠がありません（HTTP {status}）。",
    "검색 서비스의 할당량이 없습니다(HTTP {status}).",
  ],
  "settings.webSearch.customRequestRejected": [
    "搜索服务拒绝了请求（HTTP {status}）。",
    "The search service rejected the request (HTTP {status}).",
    "検索サービスがリクエストを拒否しました（HTTP {status}）。",
    "검색 서비스가 요청을 거부했습니다(HTTP {status}).",
  ],
});

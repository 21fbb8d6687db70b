/*
 * Labels for choosing members, agents, digital employees, squads and orchestrations: type names,
 * filters, search, and a notice for a list that loaded only in part.
 */
import { defineMessages } from "./define.ts";

/**
 * Position alone ties a text to its language: `COLUMNS` reads zh-CN, en-US, ja-JP and ko-KR from
 * places 0 to 3, so swapped texts would appear in the wrong language. `{name}` has to stand in all
 * four.
 */
export const actorPickerMessages = defineMessages({
  "actorPicker.type.MEMBER": ["成员", "Members", "メンバー", "구성원"],
  "actorPicker.type.AGENT": ["智能体", "Agents", "エージェント", "에이전트"],
  "actorPicker.type.DIGITAL_EMPLOYEE": ["数字员工", "Digital employees", "デジタル社員", "디지털 직원"],
  "actorPicker.type.SQUAD": ["小队", "Squads", "スクワッド", "스쿼드"],
  "actorPicker.type.ORCHESTRATION": ["编排", "Orchestrations", "オーケストレーション", "오케스트레이션"],
  "actorPicker.viewer": ["仅可查看", "Can only read", "閲覧のみ", "읽기만 가능"],
  "actorPicker.recent": ["最近选择", "Recent", "最近の選択", "최근 선택"],
  "actorPicker.selected": ["已选择", "Selected", "選択中", "선택됨"],
  "actorPicker.more": ["浏览全部…", "Browse all…", "すべて表示…", "모두 보기…"],
  "actorPicker.search": ["按名称搜索", "Search by name", "名前で検索", "이름으로 검색"],
  "actorPicker.allOrganizations": ["全部组织", "All organizations", "すべての組織", "모든 조직"],
  "actorPicker.organizations": ["组织", "Organizations", "組織", "조직"],
  "actorPicker.createdByMe": ["我创建的", "Created by me", "自分が作成", "내가 만든 항목"],
  "actorPicker.category": ["类型", "Type", "種類", "유형"],
  "actorPicker.remove": ["移除 {name}", "Remove {name}", "{name} を外す", "{name} 제거"],
  "actorPicker.loadFailed": [
    "部分列表未能加载",
    "Some of the list could not be loaded",
    "一覧の一部を読み込めませんでした",
    "목록 일부를 불러오지 못했습니다",
  ],
});

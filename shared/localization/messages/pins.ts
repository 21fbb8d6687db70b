/*
 * Gives the sidebar's pinned items their labels and failure texts, in Chinese, English, Japanese
 * and Korean order.
 */
import { defineMessages } from "./define.ts";

/**
 * Reaching the limit has its own text because trying again can't help until something is unpinned.
 * It names no number, so a different limit needs no new translation.
 */
export const pinsMessages = defineMessages({
  "pins.title": ["已固定", "Pinned", "ピン留め", "고정됨"],
  "pins.pin": ["固定到侧边栏", "Pin to sidebar", "サイドバーにピン留め", "사이드바에 고정"],
  "pins.unpin": ["取消固定", "Unpin", "ピン留めを解除", "고정 해제"],
  "pins.moveUp": ["上移", "Move up", "上へ移動", "위로 이동"],
  "pins.moveDown": ["下移", "Move down", "下へ移動", "아래로 이동"],
  "pins.openInTab": ["在新标签页中打开", "Open in a new tab", "新しいタブで開く", "새 탭에서 열기"],
  "pins.loadFailed": [
    "加载失败，点击重试",
    "Not loaded. Try again",
    "読み込めません。再試行",
    "불러오지 못했습니다. 다시 시도",
  ],
  "pins.changeFailed": [
    "未能更新固定项，请重试。",
    "The pins couldn't be changed. Try again.",
    "ピン留めを更新できませんでした。",
    "고정 항목을 변경하지 못했습니다.",
  ],
  "pins.limitReached": [
    "固定项已达上限，请先取消一些。",
    "You can't pin any more. Unpin something first.",
    "ピン留めの上限に達しました。",
    "더 이상 고정할 수 없습니다.",
  ],
});

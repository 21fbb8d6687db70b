import { defineMessages } from "./define.ts";

/** All of the companion's memories, by topic. */
export const memoryLibraryMessages = defineMessages({
  "memoryLibrary.saved": ["已整理", "Sorted", "整理しました", "정리했습니다"],
  "memoryLibrary.search": ["搜索记忆", "Search memories", "記憶を検索", "기억 검색"],
  "memoryLibrary.category": ["分类", "Category", "カテゴリ", "카테고리"],
  "memoryLibrary.allCategories": ["全部分类", "All categories", "すべてのカテゴリ", "모든 카테고리"],
  "memoryLibrary.sort": ["排序", "Order", "並べ替え", "정렬"],
  "memoryLibrary.sort.updated_desc": ["最近更新", "Newest first", "新しい順", "최신순"],
  "memoryLibrary.sort.updated_asc": ["最早更新", "Oldest first", "古い順", "오래된순"],
  "memoryLibrary.sort.title_asc": ["按标题", "By title", "タイトル順", "제목순"],
  "memoryLibrary.move": ["移到", "Move to", "移動", "이동"],
  "memoryLibrary.newCategory": ["新分类…", "New category…", "新しいカテゴリ…", "새 카테고리…"],
  "memoryLibrary.newCategoryTitle": ["新分类", "New category", "新しいカテゴリ", "새 카테고리"],
  "memoryLibrary.categoryName": ["名称", "Name", "名前", "이름"],
  "memoryLibrary.categoryNameInvalid": [
    "请填写 1 到 100 个字",
    "Enter 1 to 100 characters",
    "1〜100 文字で入力してください",
    "1~100자로 입력하세요",
  ],
});

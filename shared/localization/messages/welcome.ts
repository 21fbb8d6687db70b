/*
 * Greets a user by time of day, lets the digital partner introduce itself, and labels the ways to
 * the workspaces and to the partner's settings. A full welcome combines one greeting with one
 * introduction.
 */
import { defineMessages } from "./define.ts";

export const welcomeMessages = defineMessages({
  "desktop.welcome.morning": [
    "早上好，{name}",
    "Good morning, {name}",
    "おはようございます、{name}さん",
    "좋은 아침이에요, {name}님",
  ],
  "desktop.welcome.afternoon": [
    "下午好，{name}",
    "Good afternoon, {name}",
    "こんにちは、{name}さん",
    "안녕하세요, {name}님",
  ],
  "desktop.welcome.evening": [
    "晚上好，{name}",
    "Good evening, {name}",
    "こんばんは、{name}さん",
    "좋은 저녁이에요, {name}님",
  ],
  "desktop.welcome.partner": [
    "我是{partner}，会在「{workspace}」里陪您一起工作。",
    "I'm {partner}, and I'll be working with you in {workspace}.",
    "{partner}です。「{workspace}」で一緒にお仕事をします。",
    "저는 {partner}예요. ‘{workspace}’에서 함께 일할게요.",
  ],
  "desktop.welcome.unnamedPartner": [
    "我是您的数字伙伴，会在「{workspace}」里陪您一起工作。",
    "I'm your digital partner, and I'll be working with you in {workspace}.",
    "あなたのデジタルパートナーです。「{workspace}」で一緒にお仕事をします。",
    "저는 디지털 파트너예요. ‘{workspace}’에서 함께 일할게요.",
  ],
  "desktop.welcome.workspace": ["工作空间", "Workspaces", "ワークスペース", "워크스페이스"],
  "desktop.welcome.workspaceHint": [
    "切换、新建，或修改当前空间的设置",
    "Switch, create one, or change the settings of this one",
    "切り替え、新規作成、現在のワークスペースの設定",
    "전환하거나 새로 만들고, 현재 워크스페이스의 설정 변경",
  ],
  "desktop.welcome.personalize": ["数字伙伴", "Digital partner", "デジタルパートナー", "디지털 파트너"],
  "desktop.welcome.personalizeHint": [
    "换个形象、名字或性格，也可以更新您的介绍",
    "Change its looks, name or character, and what it knows about you",
    "見た目、名前、性格、そしてあなたの紹介を変更",
    "모습, 이름, 성격과 내 소개 변경",
  ],
  "desktop.welcome.later": [
    "任务、对话和文件会在后续版本中出现在这里。",
    "Tasks, conversations and files will appear here in later versions.",
    "タスク、会話、ファイルは今後のバージョンでここに表示されます。",
    "작업, 대화, 파일은 이후 버전에서 여기에 표시됩니다.",
  ],
});

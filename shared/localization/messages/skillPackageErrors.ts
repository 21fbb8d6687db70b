import { defineMessages } from "./define.ts";

/** What is wrong with a skill's package, whoever it is for. */
export const skillPackageErrorMessages = defineMessages({
  "agents.skills.errorTooManyFiles": [
    "一个技能最多包含 1024 个文件。",
    "A skill has at most 1,024 files.",
    "1 つのスキルに含められるファイルは 1,024 件までです。",
    "스킬 하나에는 파일이 최대 1,024개까지 들어갑니다.",
  ],
  "agents.skills.errorManifestMissing": [
    "没有找到 SKILL.md，每个技能都需要这个文件。",
    "There is no SKILL.md; every skill needs one.",
    "SKILL.md が見つかりません。スキルにはこのファイルが必要です。",
    "SKILL.md가 없습니다. 모든 스킬에 이 파일이 필요합니다.",
  ],
  "agents.skills.errorMultipleManifests": [
    "找到多个 SKILL.md，请每次只导入一个技能。",
    "There are several SKILL.md files. Import one skill at a time.",
    "SKILL.md が複数あります。スキルは 1 つずつインポートしてください。",
    "SKILL.md가 여러 개입니다. 한 번에 스킬 하나만 가져오세요.",
  ],
  "agents.skills.errorZipInvalid": [
    "无法读取 ZIP：它可能已损坏、被加密或是空的。",
    "The ZIP archive can't be read: it may be damaged, encrypted or empty.",
    "ZIP を読み取れません。破損、暗号化、または空の可能性があります。",
    "ZIP을 읽을 수 없습니다. 손상되었거나 암호화되었거나 비어 있을 수 있습니다.",
  ],
  "agents.skills.errorPathInvalid": [
    "有文件的路径无效，或指向技能之外。",
    "A file's path is invalid or leads outside the skill.",
    "無効なパス、またはスキルの外を指すパスがあります。",
    "잘못되었거나 스킬 밖을 가리키는 파일 경로가 있습니다.",
  ],
});

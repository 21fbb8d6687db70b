import { defineMessages } from "./define.ts";

/** The engine writes these into redacted copies, so they are short. */
export const desensitizationFileMessages = defineMessages({
  "desensitization.type.person": ["姓名", "Name", "氏名", "이름"],
  "desensitization.type.phone": ["电话号码", "Phone number", "電話番号", "전화번호"],
  "desensitization.type.idCard": ["身份证号", "ID number", "身分証番号", "신분증 번호"],
  "desensitization.type.bankCard": ["银行卡号", "Bank card number", "銀行カード番号", "은행 카드 번호"],
  "desensitization.type.amount": ["金额", "Amount", "金額", "금액"],
  "desensitization.type.email": ["邮箱", "Email address", "メールアドレス", "이메일 주소"],
  "desensitization.type.address": ["地址", "Address", "住所", "주소"],
  "desensitization.type.ip": ["IP 地址", "IP address", "IP アドレス", "IP 주소"],
  "desensitization.type.organization": ["机构", "Organization", "組織", "기관"],
  "desensitization.replacement.custom": ["敏感信息", "Redacted", "機密情報", "민감 정보"],
  "desensitization.file.formulaUnavailable": [
    "公式已清除",
    "Formula removed",
    "数式を削除しました",
    "수식 삭제됨",
  ],
  "desensitization.file.name.complete": [
    "（已脱敏）",
    " (redacted)",
    "（マスキング済み）",
    "(비식별 처리됨)",
  ],
  "desensitization.file.name.partial": [
    "（部分脱敏）",
    " (partly redacted)",
    "（一部マスキング済み）",
    "(일부 비식별 처리됨)",
  ],
  "desensitization.file.name.readingCopy": [
    "（脱敏阅读版）",
    " (redacted, for reading)",
    "（マスキング済み閲覧用）",
    "(비식별 처리된 읽기용)",
  ],
});

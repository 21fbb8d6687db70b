import type { Phrases } from "@corvane/client-sdk/spokenRequests/phrase.ts";

/** What needs no tool. */
export const talkPhrases = {
  greet: {
    "zh-CN": ["(你好|您好|嗨|哈喽|嘿|早|早上好|上午好|中午好|下午好|晚上好|大家好|在|你好吗|最近怎么样)"],
    "en-US": ["(hi|hello|hey|good (morning|afternoon|evening)) [there|corvane]", "how are you [doing|today]"],
    "ja-JP": ["(こんにちは|こんにちわ|おはよう|おはようございます|こんばんは|はじめまして|やあ|元気 [です])"],
    "ko-KR": ["(안녕|안녕하세요|안녕하십니까|반가워|반갑습니다|좋은 아침|잘 지내)"],
  },
  part: {
    "zh-CN": ["(再见|拜拜|回头见|明天见|晚安)"],
    "en-US": ["(bye|goodbye|bye bye|see you|good night) [later|tomorrow|soon]"],
    "ja-JP": ["(さようなら|さよなら|またね|また明日|おやすみ|おやすみなさい)"],
    "ko-KR": ["(잘 가|안녕히 가세요|안녕히 계세요|다음에 봐|내일 봐|잘 자)"],
  },
  thank: {
    "zh-CN": [
      "[非常|太] (谢谢|感谢|多谢|谢啦|谢了|辛苦了) [你|您|啦]",
      "(太好了|太棒了|很好|真棒|不错|好的|好|嗯|可以了|知道了)",
    ],
    "en-US": [
      "(thanks|thank you|thx|cheers) [a lot|so much|very much]",
      "[that's] (great|perfect|nice|awesome|good job|well done|ok|okay)",
    ],
    "ja-JP": [
      "[どうも] (ありがとう|ありがとうございます|ありがとうございました|感謝します|助かりました|助かった)",
      "(いいね|素晴らしい|了解)",
    ],
    "ko-KR": ["[정말] (고마워|고맙습니다|감사합니다|감사해)", "(좋아|훌륭해|잘했어|알겠어|알겠습니다)"],
  },
  introduce: {
    "zh-CN": [
      "(你|您) (是|叫) (谁|什么|什么名字|什么模型|哪个模型|什么大模型)",
      "(你|您) 是 [不是] [一个] ({model}|AI|人工智能|人|真人|机器人|大模型|大语言模型) 吗",
      "(你|您) (用|用的) [的] [是] (什么|哪个|哪种) [大] (模型|AI)",
      "谁 (开发|做|创造|发明) [了] (你|您) [的]",
      "[介绍一下|介绍] (自己|你自己|您自己|自我介绍)",
    ],
    "en-US": [
      "(who|what) are you",
      "(what's|what is) your name",
      "(what|which) (model|ai|llm) (are you|is this|do you use)",
      "are you [a|an] [real] ({model}|ai|human|person|bot|robot|chatbot|language model|llm)",
      "who (made|built|created) you",
      "(introduce yourself|about yourself)",
    ],
    "ja-JP": [
      "(あなた|君) は (誰|だれ|何|なに) [です|なの]",
      "(あなた|君) は ({model}|AI|人間|ロボット) (です|なの)",
      "[あなたの|お] 名前 [は] [何|なん] [です]",
      "(何の|どの|どんな) モデル [です|を使っています]",
      "自己紹介 [を] [して]",
    ],
    "ko-KR": [
      "[너는|넌|당신은] (누구|뭐) (야|예요|세요|인가요|입니까|니)",
      "(너는|넌|당신은) ({model}|AI|사람|로봇) (야|이야|예요|이에요|인가요|입니까)",
      "이름이 (뭐|무엇) [야|예요|인가요|입니까]",
      "(무슨|어떤) 모델 [이야|이에요|인가요|입니까]",
      "(자기소개|네 소개) [를] [해]",
    ],
  },
  help: {
    "zh-CN": [
      "[你|您] [都] (能|会|可以|能够) [帮我|为我] [做|干] [些|点] (什么|啥|嘛|哪些事|哪些事情)",
      "[你|您] 有 (什么|哪些) 功能",
      "[教我] (怎么|如何) (用|使用) [你|您]",
      "(帮助|使用说明|功能|帮忙|帮帮我)",
    ],
    "en-US": [
      "what can you do [for me]",
      "what (are you able|do you know how) to do",
      "how (can|do) (you help|i use you|i use this|this work)",
      "how does this work",
      "(help|help me|i need help|commands|features)",
    ],
    "ja-JP": [
      "(何|なに) が できる [の|ん] [です]",
      "(何|なに) が できます",
      "(できること|使い方|機能) [は|を] [何|なん] [です] [教えて]",
      "(ヘルプ|助けて|手伝って)",
    ],
    "ko-KR": [
      "(뭘|뭐|무엇을|무슨 일을) (할 수 있어|할 수 있니|할 수 있나요|할 수 있습니까|할 줄 알아)",
      "(도움말|도와|도움|기능|사용법) [을|이] [알려]",
    ],
  },
  connect: {
    "zh-CN": [
      "[怎么|如何|怎样] (连接|接入|配置|设置|使用|用|换|换成|换个|切换|添加) [到] [一个|其他|别的|真正的|真实的|自己的|更强的|更好的] [大|语言] (模型|大模型|AI)",
      "[怎么|如何|怎样] (连接|接入|配置|设置|使用|用|换|换成|切换到) [模型] ({model}|API key|API|密钥)",
      "模型 [怎么|如何|怎样] (连接|接入|接|配置|设置|换|切换)",
    ],
    "en-US": [
      "[how (do i|can i|to)] (connect|set up|configure|use|add|switch to|get) [a|an|another|the|my own] [real|better|bigger|different|other] [language] (model|ai|llm)",
      "[how (do i|can i|to)] (connect|set up|configure|use|add|switch to|get) [to] [a|an|my] ({model}|api key|api) [here]",
      "(how do i|how to|where do i) (add|put|enter|set) [a|an|my|the] [{model}] (api key|key) [here]",
    ],
    "ja-JP": [
      "[本物の|本当の|別の|ほかの|他の|自分の|もっと良い] モデル (を|に|の) (接続|つなぐ|つなげる|設定|追加|使う|変更|切り替え) [する] [には|方法|は] [どう] [すれば|したら] [いい|よい] [の] [です] [を] [教えて]",
      "[本物の|本当の|別の|ほかの|他の|自分の|もっと良い] モデル (を|に) (接続したい|つなぎたい|使いたい|設定したい)",
    ],
    "ko-KR": [
      "[실제|진짜|다른|내|더 좋은] 모델 [을|를|은|로] 어떻게 (연결|설정|추가|사용|변경) [해|하나요|합니까|하죠]",
      "[실제|진짜|다른|내|더 좋은] 모델 [을|를|로] (연결|설정|추가|사용|변경) [하는] [방법|법] [을] [알려] [해]",
      "[실제|진짜|다른|내|더 좋은] 모델 [을|를] (쓰고 싶어|사용하고 싶어)",
    ],
  },
} as const satisfies Readonly<Record<string, Phrases>>;

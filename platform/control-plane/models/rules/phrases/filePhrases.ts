import type { Phrases } from "@corvane/client-sdk/spokenRequests/phrase.ts";

/** What is done with files. */
export const filePhrases = {
  /** Nothing but a name. */
  name: {
    "zh-CN": ["{plainFile}"],
    "en-US": ["{plainFile}"],
    "ja-JP": ["{plainFile}"],
    "ko-KR": ["{plainFile}"],
  },
  count: {
    "zh-CN": [
      "{file} [里面|里|中] [一共|总共] [有] (多少|几) [个] (字符|字|字数|单词|词|行)",
      "(统计|数|计算) [一下|下] {file} [的|有多少|里有多少] [字数|字|词数|单词数|行数]",
    ],
    "en-US": [
      "(count|count up) [the|how many] [words|lines|characters] [are] [in] {file}",
      "how (many words|many lines|many characters|long) (are in|are there in|does|is) {file} [have]",
      "word count [of|for|in] {file}",
    ],
    "ja-JP": [
      "{file} の (文字数|単語数|語数|行数) (を|は) [数えて|いくつ|何文字|教えて] [です]",
      "{file} は 何 (文字|語|行) [です|あります]",
    ],
    "ko-KR": [
      "{file} [의] (글자 수|단어 수|줄 수) [를|는|가] [세어|알려|얼마나 돼|몇 개야]",
      "{file} [은|는|에|이|가] 몇 (글자|단어|줄) [야|이야|인가요|입니까]",
    ],
  },
  overview: {
    "zh-CN": [
      "(总结|概括|介绍|分析|概览) [一下|下] (这个|当前|此|本) (文件夹|目录|项目)",
      "(做|生成|写|给|来) [一个|一份|个|份] [这个|当前] [文件夹|目录|项目] [的] (概览|概况|总览|汇总)",
      "(给|为|对) (这个|当前) (文件夹|目录|项目) (做|写|来) [一个|一份|个|份] (概览|概况|总览|总结|汇总)",
      "(这个|当前) (文件夹|目录|项目) [的] (概览|概况|总览|是做什么的|是干什么的|是干嘛的)",
    ],
    "en-US": [
      "(summarise|summarize|describe|explain) (this|the|my) (folder|directory|project)",
      "[make|give|write|create|show] [me] [an|a] (overview|summary) [of] [this|the|my] [folder|directory|project|files]",
      "what is this (folder|project) about",
    ],
    "ja-JP": [
      "(この|現在の) (フォルダー|フォルダ|プロジェクト) (の|を) (概要|まとめ|要約) [を|して] [作って|教えて|見せて]",
      "(この|現在の) (フォルダー|フォルダ|プロジェクト) を (まとめて|説明して)",
    ],
    "ko-KR": ["(이|현재) (폴더|프로젝트) [의|를] (개요|요약|정리) [를|을] [해|만들어|보여|알려]"],
  },
  summarise: {
    "zh-CN": [
      "(总结|概括|归纳|摘要|概述) [一下|下] [{file}] [的] [主要|核心] [内容|要点]",
      "[把|将|给|为] {file} [的内容] (总结|概括|归纳|概述) [一下|下]",
      "(给|为) {file} (写|做) [一个|个] (总结|摘要|概要)",
      "(总结|概括) [一下|下] {title}",
      "{file} [里面|里] [大概|主要] (讲的|讲了|讲的是|讲|说了|说的|说的是) [是] [些] (什么|啥) [内容]",
    ],
    "en-US": [
      "(summarise|summarize|sum up|tl;dr) [{file}]",
      "(give|make|write) [me] [a] summary of {file}",
      "what (is|does) {file} (about|say)",
    ],
    "ja-JP": [
      "[{file} を] (要約して|要約|まとめて)",
      "{file} の (要約|概要|まとめ) を [教えて|作って|見せて]",
    ],
    "ko-KR": [
      "[{file}] [을|를|의] [내용] [을] (요약해|정리해|요약)",
      "{file} [은|는|에는] (무슨|어떤) 내용 [이야|인가요|입니까]",
    ],
  },
  read: {
    "zh-CN": [
      "(读|读取|打开|查看|看|显示|展示) [一下|下] {file} [的] [全部|全部的] [内容|全文]",
      "[把|将] {file} [的] [全部|全部的] [内容|全文] (打开|读一下|读出来|显示出来|给我看|给我看看|发给我) [一下]",
      "{file} [里面|里|中] [都] (有|写|写了|写着|写的|写的是|是) [些] (什么|啥|哪些) [内容|东西]",
      "{plainFile} [的] 内容",
      "(打开|看|看看)",
      "打开 [一下|下] {title}",
    ],
    "en-US": [
      "(read|open|show|display|print|cat|view) [me] [the contents of|the content of|what's in|what is in] {file}",
      "(what is|what's|whats) in {file}",
      "(open|read) [the|my] {title}",
    ],
    "ja-JP": [
      "{file} [の中身|の内容] [を] (読んで|読み込んで|開いて|開く|見せて|表示して|表示|教えて)",
      "{file} (には|は|に) (何が書いてある|何が書いてあります|何がある|何があります) [の] [です]",
      "{title} を (開いて|開く)",
    ],
    "ko-KR": [
      "{file} [의] [내용] [을|를] [좀] (읽어|열어|보여|알려)",
      "{file} (에|에는) (뭐가|무엇이|무슨 내용이) (있어|있나요|있습니까|있니)",
      "{file} (에|에는) (뭐라고|뭐가|무엇이) (써|쓰여|적혀) (있어|있나요|있습니까|있니)",
      "{title} [을|를] [좀] 열어",
    ],
  },
  create: {
    "zh-CN": [
      "(创建|新建|建立|建|生成|写|做|弄) [一个|一份|个] [新的|新] [文本] [名为|名叫|叫|叫做] {newFile} [的] [并|然后] [在] [里面|其中] (内容是|内容为|内容如下|内容|写上|写入|写着|写|包含|包括) {text}",
      "(把|将) (下面|以下|下列|这段|这些|这句|下面这段) [的] (内容|文字|文本|话) (写入|写进|写到|保存到|存到|保存为|存为|存成|保存成) [新] {newFile} [里|中] {quoted}",
      "(把|将) {text} (写入|写进|写到|保存到|存到|保存为|存为|存成|保存成) [新] {newFile} [里|中]",
      "[在] {newFile} [里面|里|中] (写上|写入|写下) {text}",
      "[在] {newFile} [里面|里|中] 写 {quoted}",
      "(创建|新建|建立|建|弄) [一个|一份|个] [新的|新] [空的|空白的|空|空白] [文本] [名为|名叫|叫|叫做] {newFile}",
      "(创建|新建|建立|建) [一个|一份|个] [新的|新] [空的|空白的|空|空白] [文本] (文件|文档)",
    ],
    "en-US": [
      "(create|make|write|add|new) [me] [a|the] [new] {newFile} (with|containing|that says|saying) [the following|the] (text|content|contents|word|words) {text}",
      "(create|make|write|add|new) [me] [a|the] [new] {newFile} (with|containing|that says|saying) {text}",
      "(write|save|put) (this|the following) [text] (to|into|in|as) [a] [new] {newFile} {quoted}",
      "(write|save|put) {text} (to|into|in|as) [a] [new] {newFile}",
      "(create|make|add|new) [me] [a|an|the] [new] [empty|blank] {newFile}",
      "(create|make|add) [me] [a|an] [new] [empty|blank] [text] (file|document)",
      "new [text] file",
    ],
    "ja-JP": [
      "{text} (と|を) (書いた|含む) {newFile} を (作って|作成して|作成)",
      "{newFile} を (作って|作成して) {text} と書いて",
      "{text} を {newFile} に (書いて|書き込んで|保存して|保存)",
      "{newFile} に {text} (と書いて|と書き込んで|を書いて|を書き込んで)",
      "[新しい|空の] {newFile} を (作って|作成して|新規作成して|作成)",
      "[新しい|空の] ファイル を (作って|作成して|新規作成して|作成)",
    ],
    "ko-KR": [
      "{text} (라고|이라고) (쓴|적힌|적은) {newFile} [을|를] (만들어|생성해|작성해)",
      "{text} (을|를) {newFile} 에 (써|저장해|적어)",
      "{newFile} 에 {text} (라고|이라고|을|를) (써|적어|작성해)",
      "[새|빈] {newFile} [이라는|라는] [파일] [을|를] (만들어|생성해|작성해)",
      "[새|빈] 파일 [을|를] [하나] (만들어|생성해|작성해)",
    ],
  },
  overwrite: {
    "zh-CN": [
      "用 {text} (覆盖|替换|重写) {file} [的] [全部|所有|原来的] [内容]",
      "(覆盖|重写) {file} [的] [全部|所有] [内容] [为|成|内容为|内容是|写成|写上] {text}",
      "(把|将) {file} [的|里的] [全部|整个|所有] 内容 [全部|都] (改成|改为|换成|替换为|替换成) {text}",
    ],
    "en-US": [
      "overwrite {file} [with] {text}",
      "replace (all of|everything in|the contents of|the content of|the whole of) {file} (with|by) {text}",
      "(change|set) the (contents|content|text) of {file} to {text}",
    ],
    "ja-JP": [
      "{file} を {text} で (上書き|上書きして)",
      "{file} の (内容|中身) を [すべて|全部] {text} に (置き換えて|書き換えて|変えて|変更して|して)",
    ],
    "ko-KR": [
      "{file} [을|를] {text} (으로|로) (덮어써|덮어쓰기 해)",
      "{file} [의] [전체] 내용을 [전부|모두] {text} (으로|로) (바꿔|교체해|변경해)",
    ],
  },
  append: {
    "zh-CN": [
      "[在|给|向|往|到] {file} [的] [末尾|最后|结尾|后面|里面|里|中|上] [再] (添加|追加|加上|加入|加|补充|补上|记一下|记下|记上) [一行|一句|一段|一条] {text}",
      "(把|将) {text} (添加到|追加到|加到|加入|加进|补充到|记到|记在|记进) {file} [的] [末尾|最后|结尾|后面|里面|里|中]",
    ],
    "en-US": [
      "(add|append) [a|another|the] [new] (line|item|entry|note|text|words) to [the end of|the bottom of] {file} [saying|that says] {text}",
      "(add|append) [the] [new] [line|item|text|words] {text} (to|at) [the end of|the bottom of] {file}",
      "(put|insert) {text} at (the end of|the bottom of) {file}",
      "(add|append) to [the end of] {file} {text}",
    ],
    "ja-JP": [
      "{file} [の] [最後|末尾] に {text} (を|と) (追加|追加して|追記して|加えて|足して)",
      "{text} を {file} [の] [最後|末尾] に (追加|追加して|追記して|加えて|足して)",
    ],
    "ko-KR": [
      "{file} [의] [끝|마지막] 에 {text} [을|를|라고] (추가해|추가|덧붙여|더해)",
      "{text} (을|를) {file} [의] [끝|마지막] 에 (추가해|추가|덧붙여|더해)",
    ],
  },
  replace: {
    "zh-CN": [
      "[把|将|在] {file} (里面的|里的|中的|里面|里|中|的) [把|将] [所有的|所有|全部] {old} [全部|都|全都] (改成|改为|换成|替换成|替换为) {new}",
      "(把|将) [所有的|所有|全部] {old} [全部|都|全都] (改成|改为|换成|替换成|替换为) {new}",
    ],
    "en-US": [
      "(change|replace) [all|every|the word|the words|the text] {old} (to|with|by|into) {new} in {file}",
      "in {file} (change|replace) [all|every|the word|the words|the text] {old} (to|with|by|into) {new}",
      "(change|replace) [all|every|the word|the words|the text] {old} (to|with|by|into) {new}",
    ],
    "ja-JP": [
      "{file} [の] [中の|中にある] {old} を [すべて|全部] {new} に (変えて|変更して|置き換えて|置換して|直して)",
      "{old} を [すべて|全部] {new} に (変えて|変更して|置き換えて|置換して|直して)",
    ],
    "ko-KR": [
      "{file} [에서|의] {old} (을|를) [모두|전부] {new} (으로|로) (바꿔|변경해|교체해|고쳐)",
      "{old} (을|를) [모두|전부] {new} (으로|로) (바꿔|변경해|교체해|고쳐)",
    ],
  },
  run: {
    "zh-CN": ["(运行|执行|跑) [一下|下] [命令] {command}"],
    "en-US": ["(run|execute) [the command|command] {command}"],
    "ja-JP": ["{command} [コマンド] を (実行|実行して|走らせて)"],
    "ko-KR": ["{command} [명령] [을|를] (실행|실행해|돌려)"],
  },
  list: {
    "zh-CN": [
      "[这里|这儿|这|当前目录|当前文件夹|这个文件夹|这个目录|文件夹|目录] [里面|里|中|下] [都] 有 [些] (什么|啥|哪些) [文件|东西|内容]",
      "[这里|这儿|这|当前目录|当前文件夹|这个文件夹|这个目录|文件夹|目录] [里面|里|中|下] [一共|总共] 有 (多少|几) [个] 文件",
      "(列出|列一下|列|显示|看|看看|查看|展示) [一下] [这里的|这里|当前|这个] [文件夹|目录] [里面|里|中|下] [的] [所有|全部] (文件|内容|文件列表|目录|文件夹)",
      "(这个|当前) (文件夹|目录)",
      "文件 (列表|目录|清单)",
      "{folder} [文件夹|目录] [里面|里|中|下|上] [都] 有 [些] (什么|啥|哪些) [文件|东西|内容]",
      "(列出|列一下|显示|查看|打开) [一下] {folder} (文件夹|目录) [里面|里|中|下] [的] [所有|全部] [文件|内容]",
    ],
    "en-US": [
      "(list|show) [me] [all] [the|my] [files|folders|everything] [and folders] [in] [this|the|current|working] [folder|directory] [here]",
      "(list|show) [me] what (is|you see) here",
      "[all] [the|my] files",
      "(what is|what's|whats|what files are|what do you see|what is in|what are in) [here] [in] [this|the|my] [folder|directory]",
      "(what's|whats|what files are|which files are) (here|in here)",
      "give me [the|a] list of [all|the|my] files",
      "what [files] (are there|are here|do i have|do we have) [here]",
      "how many files (are there|are here|do i have) [here|in this folder]",
      "(list|show) [me] [all] [the|my] (files|contents) (in|of) [the] [folder|directory] {folder} [folder|directory]",
      "(list|show|open) [me] [the] (folder|directory) {folder}",
      "(list|show|open) [me] {folder}/",
      "(what is|what's|whats) in [the] [folder] {folder} [folder|directory]",
      "(ls|dir) [{folder}]",
    ],
    "ja-JP": [
      "(ここ|このフォルダー|このフォルダ|フォルダー|フォルダ) (に|には|の中に|の中には) (何|なに|どんなファイル) が [ある|あります] [の] [です]",
      "[この|ここの|ここにある] [フォルダー|フォルダ] [の] (ファイル|中身|一覧|ファイル一覧|ファイルの一覧) [を] [一覧で|一覧] [見せて|表示して|教えて|にして]",
      "{folder} (フォルダー|フォルダ) (の中身|のファイル|の中|の一覧) [を|に] [何がある] [見せて|表示して|教えて]",
    ],
    "ko-KR": [
      "(여기|이 폴더|폴더|현재 폴더) [에|에는|안에] (뭐|뭐가|무엇이|무슨 파일이|어떤 파일이) (있어|있나요|있습니까|있니)",
      "[이 폴더의|여기 있는|모든] (파일|파일 목록|파일 리스트|목록|폴더 내용) [을|를] [보여|알려|나열해]",
      "{folder} [폴더] (에|안에|에는) (뭐|뭐가|무엇이|무슨 파일이|어떤 파일이) (있어|있나요|있습니까|있니)",
      "{folder} 폴더 [의] (파일|목록|파일 목록) [을|를] (보여|알려)",
    ],
  },
  findKind: {
    "zh-CN": ["(查找|搜索|找|找到|找出|找一下|列出) [所有|全部] [的] {kind} [格式] [的] (文件|文档)"],
    "en-US": [
      "(find|list|show|search for|look for) [me] [all] [the|my] {kind} (files|documents)",
      "(find|list|show|search for|look for) [me] all [the|my] {kind}",
      "(do i have|are there) [any] {kind} files [here]",
    ],
    "ja-JP": ["[すべての|全ての] {kind} [ファイル] を (探して|検索して|見つけて|検索)"],
    "ko-KR": ["[모든] {kind} 파일 [을|를] [모두] (찾아|검색해|보여)"],
  },
  find: {
    "zh-CN": [
      "[在] {file} [里面|里|中] (查找|搜索|找一下|找|搜) {sought}",
      "(哪个|哪些) (文件|文档) [里面|里|中] (有|提到|提到了|包含|含有|写了|出现) {sought}",
      "[在] [文件|这里|文件夹|所有文件] [里面|里|中] (查找|搜索|找一下|找找|找到|找出|找|搜一下|搜) [一下] [关键词|名为|叫|叫做|包含|提到|含有] {sought} [的] [文件|文档] [在哪里|在哪儿|在哪]",
      "{sought} [文件|文档] (在哪里|在哪儿|在哪)",
      "(哪里|哪儿|什么地方) (有|提到|提到了|出现|写了) {sought}",
      "有没有 [关于|提到|包含] {sought} 的 (文件|文档)",
    ],
    "en-US": [
      "(find|search for|search|look for) [the] [text|word|words] {sought} in {file}",
      "search (everything|all files|here|this folder) for {sought}",
      "is there a file (called|named|with|about) {sought}",
      "(which|what) (file|files) (contain|contains|mention|mentions|have|has|include|includes) [the] {sought}",
      "(find|search for|look for) [the|all|a|my] (file|files) (called|named|with|about) [the] {sought}",
      "(find|search for|search|look for|grep) [the|my] [text|word|words] {sought} [in] [the files|all files|here|this folder]",
      "where is [the|my] {sought} [file]",
    ],
    "ja-JP": [
      "{file} (で|から|の中で) {sought} を (探して|検索して|見つけて|検索)",
      "{sought} (が|を) (ある|含む|書いてある) ファイル を (探して|検索して|見せて)",
      "(どのファイル|どこ) に {sought} (が|と) (ある|あります|書いてある|書いてあります) [の] [です]",
      "{sought} は どこ [に] [あります|ある] [です]",
      "[ファイルから|ここで] {sought} [という] [名前の] [ファイル] を (探して|検索して|見つけて|検索)",
    ],
    "ko-KR": [
      "{file} 에서 {sought} [을|를] (찾아|검색해)",
      "{sought} (이|가) (있는|포함된|들어 있는) 파일 [을] (찾아|검색해|보여)",
      "(어느|어떤) 파일에 {sought} (이|가) (있어|있나요|있습니까|나와)",
      "{sought} [은|는|이|가] 어디 [에] [있어|있나요|있습니까]",
      "[파일에서|여기서] {sought} [이라는|라는] [이름의] [파일] [을|를] (찾아|검색해)",
    ],
  },
} as const satisfies Readonly<Record<string, Phrases>>;

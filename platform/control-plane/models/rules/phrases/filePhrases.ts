import type { Phrases } from "./phrase.ts";

/** What is done with files. */
export const filePhrases = {
  overwrite: {
    "zh-CN": [
      "用 {text} (覆盖|替换|重写) [文件] {file} [文件] [的内容|的全部内容]",
      "(覆盖|重写) [文件] {file} [的内容] [为|成|内容为|内容是|写成|写上] {text}",
      "(把|将) {file} [的] [全部|整个|所有] 内容 (改成|改为|换成|替换为|替换成) {text}",
    ],
    "en-US": [
      "overwrite [the] [file] {file} with {text}",
      "replace (all of|everything in|the contents of|the content of|the whole of) {file} (with|by) {text}",
    ],
    "ja-JP": [
      "{file} を {text} で (上書きして|上書き)",
      "{file} の (内容|中身) を [すべて|全部] {text} に (置き換えて|書き換えて|変えて)",
    ],
    "ko-KR": [
      "{file} [파일] [을|를] {text} (으로|로) (덮어써|덮어쓰기 해)",
      "{file} [파일] [의] [전체] 내용을 {text} (으로|로) (바꿔|교체해)",
    ],
  },
  create: {
    "zh-CN": [
      "(创建|新建|建立|建|生成|写|做|弄) [一个|一份|个] [新] [文本] [文件] [名为|名叫|叫|叫做] {file} [的] [文件] (内容是|内容为|内容|写上|写入|里面写|里面写上|写着|写) {text}",
      "(把|将) {text} (写入|写进|写到|保存到|存到|保存为|存为|存成) [新] [文件] {file} [里|中|文件]",
      "在 {file} [里|中] (写上|写入|写) {text}",
      "(创建|新建|建立|建|生成|写|做|弄) [一个|一份|个] [空] [空的|空白的|新的] [新] [文本] [文件] [名为|名叫|叫|叫做] {file} [的] [文件]",
    ],
    "en-US": [
      "(create|make|write|add|new) [me] [a|the] [new] [text] [file] [called|named] {file} (with|containing|that says|saying) [the] [text|content|contents] {text}",
      "(write|save|put) {text} (to|into|in|as) [a|the] [new] [file] [called|named] {file}",
      "(create|make|add|new) [me] [a|an|the] [new] [empty] [text] [file] [called|named] {file}",
    ],
    "ja-JP": [
      "{text} (と|を) (書いた|含む) {file} [という] [ファイル] を (作って|作成して)",
      "{text} を {file} に (書いて|書き込んで|保存して)",
      "{file} に {text} (と書いて|と書き込んで|を書いて|を書き込んで)",
      "[新しい|空の] {file} [という] [名前の] [ファイル] を (作って|作成して|新規作成して)",
    ],
    "ko-KR": [
      "{text} (라고|이라고) (쓴|적힌|적은) {file} [파일] [을|를] (만들어|생성해|작성해)",
      "{text} (을|를) {file} [파일] 에 (써|저장해|적어)",
      "{file} [파일] 에 {text} (라고|이라고|을|를) (써|적어|작성해)",
      "[새|빈] {file} [이라는|라는] [파일] [을|를] (만들어|생성해|작성해)",
    ],
  },
  append: {
    "zh-CN": [
      "在 {file} [文件] [的] (末尾|最后|结尾|后面|里|中) (添加|追加|加上|加入|加) [一行|一句|一段] {text}",
      "(把|将) {text} (添加到|追加到|加到|加入|加进|补充到) {file} [文件] [的] [末尾|最后|结尾|后面|里|中]",
      "(给|向|往) {file} [文件] [里|中] (添加|追加|加上|加入|加) [一行|一句|一段] {text}",
    ],
    "en-US": [
      "(add|append) [the|a] [new] [line|text|words] [saying] {text} (to|at) [the] [end of|bottom of] [the] [file] {file}",
      "(add|append) to [the] [end of] [file] {file} {text}",
    ],
    "ja-JP": [
      "{file} [の] [最後|末尾] に {text} (を|と) (追加して|追記して|加えて|足して)",
      "{text} を {file} [の] [最後|末尾] に (追加して|追記して|加えて|足して)",
    ],
    "ko-KR": [
      "{file} [파일] [의] [끝|마지막] 에 {text} [을|를|라고] (추가해|덧붙여|더해)",
      "{text} (을|를) {file} [파일] [의] [끝|마지막] 에 (추가해|덧붙여|더해)",
    ],
  },
  replace: {
    "zh-CN": [
      "(把|将) {file} [文件] (里面的|里的|中的|里|中|的) [所有的|所有|全部] {old} [全部|都|全都] (改成|改为|换成|替换成|替换为) {new}",
      "在 {file} [文件] (里|中) (把|将) [所有的|所有|全部] {old} [全部|都|全都] (改成|改为|换成|替换成|替换为) {new}",
      "(把|将) [所有的|所有|全部] {old} [全部|都|全都] (改成|改为|换成|替换成|替换为) {new}",
    ],
    "en-US": [
      "(change|replace) [all|every|the word|the words|the text] {old} (to|with|by|into) {new} in [the] [file] {file}",
      "in [the] [file] {file} (change|replace) [all|every|the word|the words|the text] {old} (to|with|by|into) {new}",
      "(change|replace) [all|every|the word|the words|the text] {old} (to|with|by|into) {new}",
    ],
    "ja-JP": [
      "{file} [の] [中の|中にある] {old} を [すべて|全部] {new} に (変えて|変更して|置き換えて|置換して|直して)",
      "{old} を [すべて|全部] {new} に (変えて|変更して|置き換えて|置換して|直して)",
    ],
    "ko-KR": [
      "{file} [파일] [에서|의] {old} (을|를) [모두] {new} (으로|로) (바꿔|변경해|교체해|고쳐)",
      "{old} (을|를) [모두] {new} (으로|로) (바꿔|변경해|교체해|고쳐)",
    ],
  },
  count: {
    "zh-CN": [
      "{file} [文件] [里|中] [一共|总共] [有] (多少|几) [个] (字|字数|单词|词|行)",
      "(统计|数|计算) [一下] {file} [文件] [的|有多少|里有多少] [字数|字|词数|单词数|行数]",
    ],
    "en-US": [
      "(count|count up) [the|how many] [words|lines|characters] [are] [in] [the] [file] {file}",
      "how (many words|many lines|many characters|long) (are in|are there in|does|is) [the] [file] {file} [have]",
      "word count (of|for|in) {file}",
    ],
    "ja-JP": [
      "{file} の (文字数|単語数|語数|行数) (を|は) [数えて|いくつ|何文字|教えて] [です]",
      "{file} は 何 (文字|語|行) [です|あります]",
    ],
    "ko-KR": [
      "{file} [파일] [의] (글자 수|단어 수|줄 수) [를|는|가] [세어|알려|얼마나 돼|몇 개야]",
      "{file} [파일] [은|는|에] 몇 (글자|단어|줄) [이야|인가요|입니까]",
    ],
  },
  run: {
    "zh-CN": ["(运行|执行|跑) [一下] [命令] {command}"],
    "en-US": ["(run|execute) [the command|command] {command}"],
    "ja-JP": ["{command} [コマンド] を (実行して|走らせて)"],
    "ko-KR": ["{command} [명령] [을|를] (실행해|돌려)"],
  },
  summarise: {
    "zh-CN": [
      "(总结|概括|归纳|摘要|概述) [一下] [文件] {file} [文件] [的] [内容|要点]",
      "{file} [文件] [里] [大概|主要] (讲了|讲的是|讲|说了|说的是|是) [些] (什么|啥)",
      "(给|为) {file} (写|做) [一个|个] (总结|摘要|概要)",
    ],
    "en-US": [
      "(summarise|summarize|sum up) [the] [file] {file}",
      "(give|make|write) [me] [a] summary of {file}",
      "what (is|does) [the] [file] {file} (about|say)",
    ],
    "ja-JP": ["{file} を (要約して|まとめて)", "{file} の (要約|概要|まとめ) を [教えて|作って|見せて]"],
    "ko-KR": [
      "{file} [파일] [을|를|의] (요약해|정리해|요약)",
      "{file} [파일] [은|는|에는] (무슨|어떤) 내용 [이야|인가요|입니까]",
    ],
  },
  read: {
    "zh-CN": [
      "(读|读取|打开|查看|看|显示|展示) [一下] [文件] {file} [文件] [的] [全部] [内容|全文]",
      "{file} [文件] [里|里面|中] [有|写了|写着] [些] (什么|啥|什么内容|哪些内容)",
      "{plainFile} [的] [内容]",
    ],
    "en-US": [
      "(read|open|show|display|print|cat|view) [me] [the contents of|the content of] [the] [file] {file}",
      "(what is|what's) in [the] [file] {file}",
    ],
    "ja-JP": [
      "{file} [の中身|の内容] を (読んで|読み込んで|開いて|見せて|表示して|教えて)",
      "{file} (には|は|に) (何が書いてある|何が書いてあります|何がある|何があります) [の] [です]",
    ],
    "ko-KR": [
      "{file} [파일] [의] [내용] [을|를] (읽어|열어|보여|알려)",
      "{file} [파일] (에|에는) (뭐가|무엇이|무슨 내용이) (있어|있나요|있습니까|있니)",
    ],
  },
  overview: {
    "zh-CN": [
      "(总结|概括|介绍|分析|概览) [一下] (这个|当前|此|本) (文件夹|目录|项目)",
      "(做|生成|写|给|来) [一个|一份|个|份] [这个|当前] [文件夹|目录|项目] [的] (概览|概况|总览|汇总)",
      "(给|为|对) (这个|当前) (文件夹|目录|项目) (做|写|来) [一个|一份|个|份] (概览|概况|总览|总结|汇总)",
      "(这个|当前) (文件夹|目录|项目) [的] (概览|概况|总览|是做什么的|是干什么的)",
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
  list: {
    "zh-CN": [
      "(这里|这儿|当前目录|当前文件夹|这个文件夹|这个目录|文件夹|目录) [里|里面|中|下] [都] 有 [些] (什么|啥|哪些|哪些文件|什么文件|什么东西)",
      "(列出|列一下|列|显示|看|看看|查看|展示) [一下] [这里的|这里|当前|这个] [文件夹|目录] [里|里面|中|下] [的] [所有|全部] [文件|内容|文件列表|目录|文件夹|有什么]",
      "有 (哪些|什么) 文件",
      "文件 (列表|目录|清单)",
      "{folder} [文件夹|目录] [里|里面|中|下] [都] 有 [些] (什么|啥|哪些|哪些文件|什么文件)",
      "(列出|列一下|显示|查看) [一下] {folder} [文件夹|目录] [里|里面|中|下] [的] [所有|全部] (文件|内容)",
    ],
    "en-US": [
      "(list|show) [me] [all] [the|my] [files|folders|everything] [and folders] [in] [this|the|current|working] [folder|directory] [here]",
      "(list|show) [me] what (is|you see) here",
      "[all] [the|my] files",
      "what (is|files are|do you see|is in|are in) [here] [in] [this|the|my] [folder|directory]",
      "what's (here|in here|in this folder|in the folder|in this directory)",
      "what files (are there|are here|do i have)",
      "(list|show) [me] [all] [the|my] (files|contents) (in|of) [the] [folder|directory] {folder} [folder|directory]",
      "(list|show) [me] [the] (folder|directory) {folder}",
      "(list|show|open) [me] {folder}/",
      "(what is|what's) in [the] [folder] {folder} [folder|directory]",
      "(ls|dir) [{folder}]",
    ],
    "ja-JP": [
      "(ここ|このフォルダー|このフォルダ|フォルダー|フォルダ) (に|には|の中に|の中には) (何|なに|どんなファイル) が [ある|あります] [の] [です]",
      "[この|ここの] [フォルダー|フォルダ] [の] (ファイル|中身|一覧|ファイル一覧|ファイルの一覧) を [一覧で|一覧] [見せて|表示して|教えて|にして]",
      "(ファイル一覧|一覧) [を] [見せて|表示して]",
      "{folder} [フォルダー|フォルダ] (の中身|のファイル|の中|の一覧) [を|に] [何がある] [見せて|表示して|教えて]",
    ],
    "ko-KR": [
      "(여기|이 폴더|폴더|현재 폴더) [에|에는|안에] (뭐|뭐가|무엇이|무슨 파일이|어떤 파일이) (있어|있나요|있습니까|있니)",
      "[이 폴더의|여기 있는|모든] (파일|파일 목록|파일 리스트|목록) [을|를] [보여|알려|나열해]",
      "{folder} [폴더] (에|안에|에는) (뭐|뭐가|무엇이|무슨 파일이|어떤 파일이) (있어|있나요|있습니까|있니)",
      "{folder} 폴더 [의] (파일|목록|파일 목록) [을|를] (보여|알려)",
    ],
  },
  findNames: {
    "zh-CN": [
      "(查找|搜索|找|找到|找出|找一下) [名字|文件名] [里] (叫|叫做|名为|含有|包含|带有|带) {text} 的 (文件|文档)",
      "{text} (文件|文档) 在 (哪里|哪儿|哪)",
    ],
    "en-US": [
      "(find|search for|look for) [the|all|a] (file|files) (called|named|with the name|whose name contains) {text}",
      "where is [the] [file] {text}",
    ],
    "ja-JP": [
      "{text} という [名前の] ファイル を (探して|検索して|見つけて)",
      "{text} は どこ [に] [あります|ある] [です]",
    ],
    "ko-KR": [
      "{text} (이라는|라는) [이름의] 파일 [을] (찾아|검색해)",
      "{text} (은|는|이|가) 어디 [에] [있어|있나요|있습니까]",
    ],
  },
  find: {
    "zh-CN": [
      "在 {file} [文件] [里|中] (查找|搜索|找|搜) [一下] {text}",
      "(哪个|哪些) 文件 [里|中] (有|提到|提到了|包含|含有|写了|出现) {text}",
      "[找一下|找找|查一下] (哪里|哪儿|什么地方) (有|提到|提到了|出现|写了) {text}",
      "在 (文件|这里|文件夹|所有文件) [里|中] (查找|搜索|找) [一下] {text}",
      "(查找|搜索|找|找一下|搜一下|搜) [一下] [所有] [包含|提到|含有] {text}",
    ],
    "en-US": [
      "(find|search for|look for) [the] [text|word|words] {text} in [the] [file] {file}",
      "(which|what) files (contain|mention|have|include) {text}",
      "(find|search|search for|look for|grep) [the] [text|word|words] {text} [in] (the files|all files|here|this folder)",
      "(find|search for|look for|search|grep) [the] [text|word|words] {text}",
    ],
    "ja-JP": [
      "{file} (で|から|の中で) {text} を (探して|検索して|見つけて)",
      "{text} (が|を) (ある|含む|書いてある) ファイル を (探して|検索して|見せて)",
      "(どのファイル|どこ) に {text} (が|と) (ある|あります|書いてある|書いてあります) [の] [です]",
      "[ファイルから|ここで] {text} を (探して|検索して|見つけて)",
    ],
    "ko-KR": [
      "{file} [파일] 에서 {text} [을|를] (찾아|검색해)",
      "{text} (이|가) (있는|포함된|들어 있는) 파일 [을] (찾아|검색해|보여)",
      "(어느|어떤) 파일에 {text} (이|가) (있어|있나요|있습니까|나와)",
      "[파일에서|여기서] {text} [을|를] (찾아|검색해)",
    ],
  },
} as const satisfies Readonly<Record<string, Phrases>>;

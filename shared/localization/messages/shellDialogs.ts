import { defineMessages } from "./define.ts";

/** The desktop shell's own windows for choosing and saving files. */
export const shellDialogMessages = defineMessages({
  "shell.files.title.file": ["选择文件", "Choose a File", "ファイルを選択", "파일 선택"],
  "shell.files.title.files": ["选择文件", "Choose Files", "ファイルを選択", "파일 선택"],
  "shell.files.title.directory": ["选择文件夹", "Choose a Folder", "フォルダーを選択", "폴더 선택"],
  "shell.files.title.save": ["保存文件", "Save File", "ファイルを保存", "파일 저장"],

  "shell.files.open": ["打开", "Open", "開く", "열기"],
  "shell.files.choose": ["选择", "Choose", "選択", "선택"],
  "shell.files.save": ["保存", "Save", "保存", "저장"],
  "shell.files.replace": ["替换", "Replace", "置き換える", "바꾸기"],
  "shell.files.cancel": ["取消", "Cancel", "キャンセル", "취소"],

  "shell.files.places": ["位置", "Places", "場所", "위치"],
  "shell.files.place.home": ["主文件夹", "Home", "ホーム", "홈"],
  "shell.files.place.desktop": ["桌面", "Desktop", "デスクトップ", "바탕화면"],
  "shell.files.place.documents": ["文档", "Documents", "書類", "문서"],
  "shell.files.place.downloads": ["下载", "Downloads", "ダウンロード", "다운로드"],
  "shell.files.place.computer": ["计算机", "Computer", "コンピューター", "컴퓨터"],

  "shell.files.up": ["上一级", "Enclosing Folder", "一つ上のフォルダー", "상위 폴더"],
  "shell.files.path": ["文件夹路径", "Folder Path", "フォルダーのパス", "폴더 경로"],
  "shell.files.hidden": ["显示隐藏的文件", "Show Hidden Files", "隠しファイルを表示", "숨긴 파일 표시"],
  "shell.files.newFolder": ["新建文件夹", "New Folder", "新規フォルダー", "새 폴더"],
  "shell.files.newFolderFailed": [
    "无法在这里创建此文件夹",
    "This folder can't be created here",
    "このフォルダーはここに作成できません",
    "여기에 이 폴더를 만들 수 없습니다",
  ],
  "shell.files.create": ["创建", "Create", "作成", "만들기"],

  "shell.files.name": ["名称", "Name", "名前", "이름"],
  "shell.files.modified": ["修改时间", "Modified", "更新日時", "수정한 날짜"],
  "shell.files.size": ["大小", "Size", "サイズ", "크기"],
  "shell.files.fileName": ["文件名", "File Name", "ファイル名", "파일 이름"],
  "shell.files.type": ["文件类型", "File Type", "ファイルの種類", "파일 형식"],
  "shell.files.selected": ["已选 {count} 项", "{count} selected", "{count} 件を選択中", "{count}개 선택됨"],

  "shell.files.loading": ["正在读取…", "Loading…", "読み込み中…", "불러오는 중…"],
  "shell.files.empty": [
    "此文件夹中没有可显示的内容",
    "Nothing to show in this folder",
    "このフォルダーに表示できる項目はありません",
    "이 폴더에 표시할 항목이 없습니다",
  ],
  "shell.files.unreadable": [
    "无法打开此文件夹",
    "This folder can't be opened",
    "このフォルダーは開けません",
    "이 폴더를 열 수 없습니다",
  ],
  "shell.files.nameInvalid": [
    "无法以此名称保存在这里",
    "The file can't be saved here under this name",
    "この名前ではここに保存できません",
    "이 이름으로 여기에 저장할 수 없습니다",
  ],
  "shell.files.replaceQuestion": [
    "“{name}”已存在，要替换它吗？",
    "“{name}” already exists. Do you want to replace it?",
    "「{name}」はすでに存在します。置き換えますか？",
    "“{name}”이(가) 이미 있습니다. 바꾸시겠습니까?",
  ],
  "shell.files.replaceDetail": [
    "替换后，其现有内容将无法恢复。",
    "Its current contents will be lost.",
    "現在の内容は失われます。",
    "현재 내용은 사라집니다.",
  ],
});

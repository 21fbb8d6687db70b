/** Those that Unicode's own compatibility forms leave out, each with the character that looks the same. */
const CHARACTERS = new Map(
  (
    "⻉贝⻓长⻋车⻮齿⻜飞⻛风⻣骨⻤鬼⼾户⻩黄⻅见㬵胶⻆角⻰龙⻧卤⻢马⻨麦⻔门⺠民⻦鸟⻬齐⻘青⻝食⺒巳⻙韦⻚页⻥鱼⺉刂⺅亻⻈讠⻖阝⺾艹" +
    "⺐尢⺘扌⺨犭⻠饣⺖忄⺦丬⺡氵⻌辶⺕彐⺰纟⺓幺⺙攵⺣灬⺭礻⺺肀⻐钅⻂衤⻪黾⻑長⻱龜⻲亀⻫斉⻯竜"
  )
    .match(/../g)
    ?.map(([radical = "", character = ""]) => [radical, character]),
);

/**
 * Browsers print a character that shares its shape with a radical as that radical: "⽤⼾" for "用户", which no search
 * finds. Every character stays a single one.
 */
export const withoutRadicals = (text: string): string =>
  text.replace(/[\u2E80-\u2FDF\u3B35]/g, (sign) => CHARACTERS.get(sign) ?? sign.normalize("NFKC"));

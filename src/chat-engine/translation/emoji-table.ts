/** An emoji that travels inside message texts as its key. */
export interface Emoji {
  /** For example "[QEPEmoji_Smile]"; upper and lower case matter. */
  readonly key: string;
  readonly chineseName: string;
  readonly englishName: string;
  /** Relative to the address of the emoji pictures. */
  readonly pictureFile: string;
}

/** In the order in which pickers show them. */
export const emojiTable: readonly Emoji[] = [
  emoji("Smile", "微笑", 6),
  emoji("Expect", "期待", 0),
  emoji("Blink", "眨眼", 1),
  emoji("Guffaw", "大笑", 2),
  emoji("KindSmile", "姨母笑", 3),
  emoji("Haha", "哈哈哈", 4),
  emoji("Cheerful", "愉快", 5),
  emoji("Speechless", "无语", 8),
  emoji("Amazed", "惊讶", 9),
  emoji("Sorrow", "悲伤", 7),
  emoji("Complacent", "得意", 10),
  emoji("Silly", "傻了", 18),
  emoji("Lustful", "色", 11),
  emoji("Giggle", "憨笑", 13),
  emoji("Kiss", "亲亲", 20),
  emoji("Wail", "大哭", 19),
  emoji("TearsLaugh", "哭笑", 17),
  emoji("Trapped", "困", 21),
  emoji("Mask", "口罩", 32),
  emoji("Fear", "恐惧", 22),
  emoji("BareTeeth", "龇牙", 23),
  emoji("FlareUp", "发怒", 24),
  emoji("Yawn", "打哈欠", 16),
  emoji("Tact", "机智", 25),
  emoji("Stareyes", "星星眼", 12, "StarEyes"),
  emoji("ShutUp", "闭嘴", 27),
  emoji("Sigh", "叹气", 28),
  emoji("Hehe", "呵呵", 29),
  emoji("Silent", "收声", 30),
  emoji("Surprised", "惊喜", 44),
  emoji("Askance", "白眼", 45),
  emoji("Ok", "OK", 49, "OK"),
  emoji("Shit", "便便", 26),
  emoji("Monster", "怪兽", 46),
  emoji("Daemon", "恶魔", 14),
  emoji("Rage", "恶魔怒", 15),
  emoji("Fool", "衰", 43),
  emoji("Pig", "猪", 47),
  emoji("Cow", "牛", 42),
  emoji("Ai", "AI", 37, "AI"),
  emoji("Skull", "骷髅", 31),
  emoji("Bombs", "炸弹", 36),
  emoji("Coffee", "咖啡", 48),
  emoji("Cake", "蛋糕", 34),
  emoji("Beer", "啤酒", 33),
  emoji("Flower", "花", 40),
  emoji("Watermelon", "瓜", 41),
  emoji("Rich", "壕", 54),
  emoji("Heart", "爱心", 50),
  emoji("Moon", "月亮", 52),
  emoji("Sun", "太阳", 51),
  emoji("Star", "星星", 53),
  emoji("RedPacket", "红包", 35),
  emoji("Celebrate", "庆祝", 38),
  emoji("Bless", "福", 39),
  emoji("Fortune", "发", 55),
  emoji("Convinced", "服", 59),
  emoji("Prohibit", "禁", 58),
  emoji("666", "666", 57),
  emoji("857", "857", 56),
  emoji("Knife", "刀", 60),
  emoji("Like", "赞", 61),
];

export const emojiByKey: ReadonlyMap<string, Emoji> = new Map(
  emojiTable.map((entry) => [entry.key, entry]),
);

function emoji(
  name: string,
  chineseName: string,
  pictureNumber: number,
  englishName = name,
): Emoji {
  return {
    key: `[QEPEmoji_${name}]`,
    chineseName: `[${chineseName}]`,
    englishName: `[${englishName}]`,
    pictureFile: `emoji_${pictureNumber}@2x.png`,
  };
}

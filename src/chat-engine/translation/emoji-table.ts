/*
 * Holds the fixed list of emoji and finds an entry by its key or by one of its names. The emoji
 * function turns each short row into a full entry, adding the brackets and the key's prefix. Two
 * maps are then built from the finished list as the module loads, one by key and one by name, and
 * findEmoji asks them in that order. A new emoji therefore needs only a row in the table, provided
 * that the "Emoji" texts have its key.
 */
import type { TextIn } from "#texts";

type EmojiKey = TextIn<"Emoji">;
/**
 * Takes "Smile" out of "[QEPEmoji_Smile]", so that a row whose name has no matching text key fails
 * to compile. The condition is tested on EmojiKey as a whole: a single key of another shape would
 * turn this type into never.
 */
type EmojiName = EmojiKey extends `[QEPEmoji_${infer Name}]` ? Name : never;

/** An emoji that travels inside message texts as its key. */
export interface Emoji {
  /** For example "[QEPEmoji_Smile]"; upper and lower case matter. */
  readonly key: EmojiKey;
  /**
   * Includes the brackets, as in "[微笑]", because that is how names are looked up.
   */
  readonly chineseName: string;
  /**
   * The same as the Chinese name unless the row gives another.
   */
  readonly traditionalName: string;
  /**
   * The name in the key unless the row gives another: "Stareyes" is shown as "[StarEyes]".
   */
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
  emoji("Speechless", "无语", 8, { traditionalName: "無語" }),
  emoji("Amazed", "惊讶", 9, { traditionalName: "驚訝" }),
  emoji("Sorrow", "悲伤", 7, { traditionalName: "悲傷" }),
  emoji("Complacent", "得意", 10),
  emoji("Silly", "傻了", 18),
  emoji("Lustful", "色", 11),
  emoji("Giggle", "憨笑", 13),
  emoji("Kiss", "亲亲", 20, { traditionalName: "親親" }),
  emoji("Wail", "大哭", 19),
  emoji("TearsLaugh", "哭笑", 17),
  emoji("Trapped", "困", 21),
  emoji("Mask", "口罩", 32),
  emoji("Fear", "恐惧", 22, { traditionalName: "恐懼" }),
  emoji("BareTeeth", "龇牙", 23, { traditionalName: "齜牙" }),
  emoji("FlareUp", "发怒", 24, { traditionalName: "發怒" }),
  emoji("Yawn", "打哈欠", 16),
  emoji("Tact", "机智", 25, { traditionalName: "機智" }),
  emoji("Stareyes", "星星眼", 12, { englishName: "StarEyes" }),
  emoji("ShutUp", "闭嘴", 27, { traditionalName: "閉嘴" }),
  emoji("Sigh", "叹气", 28, { traditionalName: "嘆氣" }),
  emoji("Hehe", "呵呵", 29),
  emoji("Silent", "收声", 30, { traditionalName: "收聲" }),
  emoji("Surprised", "惊喜", 44, { traditionalName: "驚喜" }),
  emoji("Askance", "白眼", 45),
  emoji("Ok", "OK", 49, { englishName: "OK" }),
  emoji("Shit", "便便", 26),
  emoji("Monster", "怪兽", 46, { traditionalName: "怪獸" }),
  emoji("Daemon", "恶魔", 14, { traditionalName: "惡魔" }),
  emoji("Rage", "恶魔怒", 15, { traditionalName: "惡魔怒" }),
  emoji("Fool", "衰", 43),
  emoji("Pig", "猪", 47, { traditionalName: "豬" }),
  emoji("Cow", "牛", 42),
  emoji("Ai", "AI", 37, { englishName: "AI" }),
  emoji("Skull", "骷髅", 31, { traditionalName: "骷髏" }),
  emoji("Bombs", "炸弹", 36, { traditionalName: "炸彈" }),
  emoji("Coffee", "咖啡", 48),
  emoji("Cake", "蛋糕", 34),
  emoji("Beer", "啤酒", 33),
  emoji("Flower", "花", 40),
  emoji("Watermelon", "瓜", 41),
  emoji("Rich", "壕", 54),
  emoji("Heart", "爱心", 50, { traditionalName: "愛心" }),
  emoji("Moon", "月亮", 52),
  emoji("Sun", "太阳", 51, { traditionalName: "太陽" }),
  emoji("Star", "星星", 53),
  emoji("RedPacket", "红包", 35, { traditionalName: "紅包" }),
  emoji("Celebrate", "庆祝", 38, { traditionalName: "慶祝" }),
  emoji("Bless", "福", 39),
  emoji("Fortune", "发", 55, { traditionalName: "發" }),
  emoji("Convinced", "服", 59),
  emoji("Prohibit", "禁", 58),
  emoji("666", "666", 57),
  emoji("857", "857", 56),
  emoji("Knife", "刀", 60),
  emoji("Like", "赞", 61, { traditionalName: "讚" }),
];

export const emojiByKey: ReadonlyMap<string, Emoji> = new Map(
  emojiTable.map((entry) => [entry.key, entry]),
);

/**
 * Names that are equal within an entry collapse into one: "Smile" adds "[微笑]" and "[Smile]". If
 * two emoji shared a name, the later row would get it.
 */
const emojiByName: ReadonlyMap<string, Emoji> = new Map(
  emojiTable.flatMap((entry) =>
    [entry.chineseName, entry.traditionalName, entry.englishName].map((name) => [name, entry]),
  ),
);

/** People type names, and copy them from elsewhere: "[QEPEmoji_Smile]", "[微笑]" and "[Smile]" are the same emoji. */
export function findEmoji(keyOrName: string): Emoji | undefined {
  // Both maps need an exact match with brackets, so "微笑" alone gives undefined, as does "[smile]".
  return emojiByKey.get(keyOrName) ?? emojiByName.get(keyOrName);
}

/**
 * Has to stay a function declaration: the table above calls it while the module loads, which works
 * only because declarations are hoisted. The picture number is independent of the position in the
 * table; "Expect" is second and uses picture 0.
 */
function emoji(
  name: EmojiName,
  chineseName: string,
  pictureNumber: number,
  {
    englishName = name,
    traditionalName = chineseName,
  }: Partial<Pick<Emoji, "englishName" | "traditionalName">> = {},
): Emoji {
  return {
    key: `[QEPEmoji_${name}]`,
    chineseName: `[${chineseName}]`,
    traditionalName: `[${traditionalName}]`,
    englishName: `[${englishName}]`,
    pictureFile: `emoji_${pictureNumber}@2x.png`,
  };
}

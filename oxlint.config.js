/** Which rooms a room may import. Each is reached through its door alone: "#messaging", not a file behind it. */
const ALLOWED_IMPORTS = {
  app: ["QEPKit", "QEPKit/basics", "call-kit", "chat-engine"],
  QEPKit: ["chat-engine"],
  "call-kit": ["chat-engine", "call-engine"],
  "chat-engine": ["messaging"],
  "call-engine": ["messaging", "media-cloud"],
  "media-cloud": ["media"],
  media: [],
  messaging: [],
  common: [],
};
const ALLOWED_IMPORTS_OF_SERVICES = ["messaging/protocol"];

const DEEPEST_FOLDER = 6;

/** The rule for the files of one folder depth: there, that many "../" would lead out of the room. */
function roomRule(folder, allowed, depth) {
  const doors = ["common", ...allowed].map((room) => `#${room}`);
  return {
    files: [`${folder}/${"*/".repeat(depth)}*.{ts,vue}`],
    rules: {
      "no-restricted-imports": [
        "error",
        {
          patterns: [
            {
              group: [
                "\\#*",
                "\\#*/**",
                ...doors.flatMap((door) => [`!${door}`, `!${door}/testing`]),
              ],
              message: `${folder} may import ${doors.join(", ")} and nothing behind these doors.`,
            },
            {
              regex: `^(\\./)?(\\.\\./){${depth + 1}}`,
              message: "Other rooms are imported through their doors, such as #common.",
            },
          ],
        },
      ],
    },
  };
}

function roomRules(folder, allowed) {
  return Array.from({ length: DEEPEST_FOLDER }, (_, depth) => roomRule(folder, allowed, depth));
}

export default {
  plugins: ["typescript", "unicorn", "oxc", "import", "vue", "promise"],
  categories: { correctness: "error" },
  rules: {
    "typescript/no-floating-promises": "error",
    "typescript/no-explicit-any": "error",
    "typescript/no-base-to-string": "off",
    "typescript/no-meaningless-void-operator": "off",
    "typescript/no-misused-spread": "off",
    "typescript/no-redundant-type-constituents": "off",
    "typescript/restrict-template-expressions": "off",
    // The event hub takes a method and its object apart.
    "typescript/unbound-method": "off",
    "unicorn/no-useless-spread": "off",
    "no-control-regex": "off",
    "no-empty-pattern": "off",
  },
  ignorePatterns: ["tools/assets"],
  overrides: [
    ...Object.entries(ALLOWED_IMPORTS).flatMap(([room, allowed]) =>
      roomRules(`src/${room}`, allowed),
    ),
    ...roomRules("services", ALLOWED_IMPORTS_OF_SERVICES),
  ],
};

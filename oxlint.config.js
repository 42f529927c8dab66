/** Which rooms a room may import. Each is reached through its door alone: "#messaging", not a file behind it. */
const ALLOWED_IMPORTS = {
  app: ["QEPKit", "QEPKit/basics", "call-kit", "chat-engine", "texts"],
  QEPKit: ["chat-engine", "texts"],
  "call-kit": ["chat-engine", "call-engine"],
  "chat-engine": ["messaging", "texts"],
  "call-engine": ["messaging", "media-cloud"],
  "media-cloud": ["media"],
  media: [],
  messaging: [],
  texts: ["messaging/protocol"],
  common: [],
};
const ALLOWED_IMPORTS_OF_SERVICES = ["media/protocol", "messaging/protocol"];

const DEEPEST_FOLDER = 6;

/** What a timer throws would end the service. */
const TIMERS = ["setTimeout", "setInterval", "setImmediate"].map((name) => ({
  name,
  message: "Import it from services/unattended.ts, which logs what the work throws.",
}));

/** The messaging client's core knows its topics by their types alone: each topic brings its own code to the core. */
const TOPICS_OF_MESSAGING = "conversations|files|friends|groups|messages|search|signaling|users";
const CORE_RULE = {
  regex: `^(\\.\\./)+(${TOPICS_OF_MESSAGING})/`,
  allowTypeImports: true,
  message: "The core imports only types of a topic; create-client.ts joins them.",
};

/** The same for what everything else in the media client stands on. */
const MEDIA_BASE_RULE = {
  regex: "^(\\.\\./)+(client|plugins|quality|room|track)/",
  allowTypeImports: true,
  message: "The base imports only types of what stands on it.",
};

/** The rule for the files of one folder depth: there, that many "../" would lead out of the room. */
function roomRule(room, allowed, depth, { inside = "*/".repeat(depth), patterns = [] } = {}) {
  const doors = ["common", ...allowed].map((name) => `#${name}`);
  return {
    files: [`${room}/${inside}*.{ts,vue}`],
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
              message: `${room} may import ${doors.join(", ")} and nothing behind these doors.`,
            },
            {
              regex: `^(\\./)?(\\.\\./){${depth + 1}}`,
              message: "Other rooms are imported through their doors, such as #common.",
            },
            ...patterns,
          ],
        },
      ],
    },
  };
}

function roomRules(room, allowed) {
  return Array.from({ length: DEEPEST_FOLDER }, (_, depth) => roomRule(room, allowed, depth));
}

function folderRules(room, folder, rule) {
  return Array.from({ length: DEEPEST_FOLDER - 1 }, (_, depth) =>
    roomRule(`src/${room}`, ALLOWED_IMPORTS[room], depth + 1, {
      inside: `${folder}/${"*/".repeat(depth)}`,
      patterns: [rule],
    }),
  );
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
    // What comes over the wire may lack what its type promises.
    "typescript/no-useless-default-assignment": "off",
    "typescript/restrict-template-expressions": "off",
    // The compiler finds these, and knows the files that the build makes.
    "import/default": "off",
    // The event hub takes a method and its object apart.
    "typescript/unbound-method": "off",
    "unicorn/no-useless-spread": "off",
    "import/no-cycle": ["error", { ignoreTypes: true }],
    "no-control-regex": "off",
    "no-restricted-properties": [
      "error",
      {
        object: "URL",
        property: "canParse",
        message: "Browsers of iOS 16 lack it: ask parseAddress of #common.",
      },
    ],
    "no-empty-pattern": "off",
  },
  ignorePatterns: ["tools/assets"],
  overrides: [
    ...Object.entries(ALLOWED_IMPORTS).flatMap(([room, allowed]) =>
      roomRules(`src/${room}`, allowed),
    ),
    ...folderRules("messaging", "core", CORE_RULE),
    ...folderRules("media", "base", MEDIA_BASE_RULE),
    ...roomRules("services", ALLOWED_IMPORTS_OF_SERVICES),
    { files: ["services/**/*.ts"], rules: { "no-restricted-globals": ["error", ...TIMERS] } },
    {
      files: ["services/**/*.test.ts", "services/testing/*.ts"],
      rules: { "no-restricted-globals": "off" },
    },
  ],
};

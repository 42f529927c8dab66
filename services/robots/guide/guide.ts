/*
 * Finds the language of a question first, then the first topic whose pattern fits, and answers
 * with the text of that topic in that language.
 */
import { ROBOT_ID_PREFIX } from "../../messaging/users/robot-ids.ts";
import type { Robot } from "../robot.ts";
import { languageOf } from "./languages.ts";
import { greeting, topics, unknown, WITHOUT_WORDS } from "./topics.ts";

/** Answers questions about the app, in their language. */
export const guide: Robot = {
  userId: `${ROBOT_ID_PREFIX}guide`,
  name: "Zorvik Guide",

  answer(question) {
    const language = languageOf(question);
    if (!language) return WITHOUT_WORDS;

    const topic = [...topics, greeting].find(({ asked }) => asked.test(question));
    return (topic ?? unknown)[language];
  },
};

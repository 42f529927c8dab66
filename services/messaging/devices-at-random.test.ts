/*
 * Lets five devices of three people do random things at the same time over lines that break and
 * slow down, and then checks that each shows what a freshly logged-in device of the same user is
 * told. A seed drives the choices. Steps overlap on purpose, and refused ones are logged instead
 * of failing the test. Before anything is compared, the lines are mended and all steps have ended.
 * Lists are compared first, then the messages of each chat, and last the live groups, which need
 * everybody to join again. The helpers at the end turn what a device shows into plain strings.
 */
import { setTimeout as pause } from "node:timers/promises";
import { afterAll, beforeAll, test, vi, type ExpectStatic } from "vitest";

import { seededRandom } from "#common/testing";
import { TestDevice, textOf, type MessageModel } from "../testing/test-device.ts";
import { TestLine } from "../testing/test-line.ts";
import { TestService } from "../testing/test-service.ts";

/** `RUNS=50 SEED=100 STEPS=500` in front of the command looks more often, from another seed on, and for longer. */
const { RUNS = "1", SEED = "1", STEPS = "60" } = process.env;
/**
 * With RUNS=3 and SEED=100 the seeds are 100, 101 and 102. Each becomes a test of its own with the
 * seed in its title, so a failing one can be started alone.
 */
const SEEDS = Array.from({ length: Number(RUNS) }, (_, run) => Number(SEED) + run);
/**
 * The steps begin at most this far apart and aren't waited for, so that many run at once.
 */
const LONGEST_PAUSE_MS = 50;
const LONGEST_LOADING_MS = 150;
const LONGEST_UPLOAD_MS = 300;
/**
 * How long a device may take to catch up before a difference counts as an error. It is an upper
 * limit: equal states go on at once.
 */
const SETTLING_MS = 8_000;
const SLOW_LINE_BYTES_PER_SECOND = 20_000;

/**
 * One device together with its own line to the service. The device is replaced when its page is
 * loaded anew, but the line stays, along with its speed and any cut.
 */
interface Place {
  readonly name: string;
  device: TestDevice;
  readonly line: TestLine;
}

type Step = (place: Place) => unknown;

/**
 * Shared by all seeds, which run side by side. Users and groups with a chosen ID therefore carry
 * the seed in their names.
 */
let service: TestService;

beforeAll(async () => {
  service = await TestService.start();
});

afterAll(() => service.stop());

test.concurrent.for(SEEDS)(
  "whatever people do, each device shows what a new one is told (%i)",
  { timeout: 120_000 },
  async (seed, { expect }) => {
    // The same seed gives the same series of numbers. How many of them a step uses can depend on
    // what its device shows at that moment, so two runs needn't be alike in everything.
    const random = seededRandom(seed);
    const pick = <Item>(items: readonly Item[]): Item => items[Math.floor(random() * items.length)];
    const anna = await service.register(`anna${seed}`);
    const ben = await service.register(`ben${seed}`);
    const carl = await service.register(`carl${seed}`);
    const places: Place[] = [];
    // Two tabs share a log-in, and with it the signature.
    const people = { phone: anna, laptop: anna, tab: anna, ben, carl };
    // Every device gets its own line, so one can be cut while the others of the same user go on.
    // The order of the entries matters, because the places are picked out by index below.
    for (const [name, session] of Object.entries(people)) {
      const line = await TestLine.open(service.port);
      places.push({ name, line, device: await TestDevice.logIn(session, line.port) });
    }
    const [, laptop, tab, bens] = places;
    let pageCount = 1;
    // Creates messages without sending them, which uses up numbers on that page. A step writes at
    // most two texts, so 60 steps need no more than 120 numbers. The calls skip 120, 240, 360 and
    // so on, which gives each page a stretch of its own, while the phone starts at the beginning.
    const numberApart = ({ client }: TestDevice) => {
      const payload = { text: "never sent" };
      const message = { to: "nobody", conversationType: "C2C", payload };
      const count = Number(STEPS) * 2 * pageCount++;
      for (let number = 0; number < count; number += 1) client.createTextMessage(message);
    };
    // Devices of one user on which the first message is written in the same second would number theirs alike.
    numberApart(laptop.device);
    numberApart(tab.device);
    // Pages opened ahead, for the step that loads a page anew. If the same place is drawn twice,
    // the map keeps the later page, and one reload is possible instead of two.
    const sparePages = new Map<Place, Awaited<ReturnType<typeof TestDevice.openPage>>>();
    for (const place of [pick(places), pick(places)]) {
      sparePages.set(place, await TestDevice.openPage(place.line.port));
    }

    const shows: string[] = [];
    for (const name of ["Concert", "Match"]) {
      // The beginning of this ID is what isLiveGroup looks for. If one changes, the other has to
      // follow.
      const groupID = `live-${name}-${seed}`;
      await bens.device.client.createGroup({ groupID, name, type: "AVChatRoom" });
      shows.push(groupID);
    }
    // Ben founds the team and so owns it at first. Later steps may hand it over, or take people
    // out and in again.
    const founding = await bens.device.client.createGroup({
      name: "Team",
      type: "Public",
      joinOption: "FreeAccess",
      memberList: [{ userID: anna.userID }, { userID: carl.userID }],
    });
    const { groupID } = founding.data.group;
    const group = `GROUP${groupID}`;
    /** Comes and goes, always under the same ID. */
    const clubID = `club-${seed}`;
    const pickGroup = () => pick([groupID, clubID]);
    // Conversation IDs as this device would use them, without a chat with its own user. They are
    // offered whether or not the user is in the group at the time, so some attempts get refused.
    const chatsOf = ({ device }: Place): string[] => [
      ...[anna, ben, carl].flatMap(({ userID }) =>
        userID === device.userID ? [] : `C2C${userID}`,
      ),
      group,
      `GROUP${clubID}`,
    ];

    // Shared by all devices of the run, so that no two texts or group names are alike and a
    // mixed-up message shows in the comparison. Numbers of failed attempts aren't used again.
    let textCount = 0;
    // With no chat open the ID is empty and nothing is sent. A given upload has to finish before
    // the message can go out.
    const say = ({ name, device }: Place, chat: string, upload?: Promise<unknown>) =>
      chat && device.say(chat, `${name} ${(textCount += 1)}`, upload);
    const renameGroup = async ({ device }: Place) =>
      device.client.updateGroupProfile({ groupID, name: `Team ${(textCount += 1)}` });
    // Picks one of the last five messages in the open chat, provided it is a text that was sent
    // and neither deleted nor recalled. The default flow fits both directions; "out" limits the
    // choice to the user's own, for recalling and editing. Without a match the step does nothing.
    const withMessage = ({ device }: Place, use: (message: MessageModel) => unknown, flow = "") => {
      const messages = device.messages
        .slice(-5)
        .filter(
          (message) =>
            message.status === "success" &&
            !message.isDeleted &&
            message.type === "KOVTextElem" &&
            !message.isRevoked &&
            message.flow?.startsWith(flow),
        );
      return messages.length > 0 && use(pick(messages));
    };
    // The weight says how often a step stands in the table below, and so how likely it is: writing
    // into the open chat, with 8, comes eight times as often as scrolling up, with 1.
    const steps: readonly (readonly [name: string, weight: number, step: Step])[] = [
      [
        "opens a chat",
        4,
        (place) => place.device.engine.QEPConversation.switchConversation(pick(chatsOf(place))),
      ],
      ["scrolls up", 1, ({ device }) => device.scrollUp()],
      ["writes", 6, (place) => say(place, pick(chatsOf(place)))],
      ["writes into the open chat", 8, (place) => say(place, place.device.openChat)],
      [
        "sends a file and a text",
        3,
        (place) => {
          // Both go to the same chat. The first still waits for its upload while the second can
          // leave at once, so the later text may overtake the earlier one.
          const chat = pick(chatsOf(place));
          return Promise.all([
            say(place, chat, pause(random() * LONGEST_UPLOAD_MS)),
            say(place, chat),
          ]);
        },
      ],
      [
        "whispers to those online",
        2,
        (place) => place.device.whisper(pick(chatsOf(place)), `${place.name} ${(textCount += 1)}`),
      ],
      [
        "calls",
        2,
        ({ device }) => {
          // Three people take part, so two others remain to be called, whichever device it is.
          const others = [anna, ben, carl].filter(({ userID }) => userID !== device.userID);
          return device.call(pick(others).userID);
        },
      ],
      [
        "answers a call",
        3,
        ({ device }) =>
          device.calls.length > 0 &&
          device.settleCall(pick(["accept", "reject"]), device.calls.pop()!),
      ],
      [
        "answers with a quote",
        2,
        (place) =>
          withMessage(place, (message) => {
            // Marks the message as quoted first, and the text sent next becomes the answer to it.
            message.quoteMessage();
            const text = `${place.name} answers ${(textCount += 1)}`;
            return place.device.engine.QEPChat.sendTextMessage({ payload: { text } });
          }),
      ],
      [
        "forwards",
        2,
        (place) =>
          withMessage(place, (message) => {
            const conversationID = pick(chatsOf(place));
            const type = conversationID.startsWith("GROUP") ? "GROUP" : "C2C";
            return message.sendForwardMessage([{ conversationID, type }]);
          }),
      ],
      ["renames the group", 1, renameGroup],
      [
        "reacts",
        4,
        (place) =>
          withMessage(place, (message) =>
            place.device.engine.QEPChat.addMessageReaction(message, "like"),
          ),
      ],
      [
        "takes a reaction back",
        1,
        (place) =>
          withMessage(place, (message) =>
            place.device.engine.QEPChat.removeMessageReaction(message, "like"),
          ),
      ],
      ["deletes a message", 3, (place) => withMessage(place, (message) => message.deleteMessage())],
      ["recalls", 3, (place) => withMessage(place, (message) => message.revokeMessage(), "out")],
      ["pins a chat", 1, (place) => place.device.listed(pick(chatsOf(place)))?.pinConversation()],
      [
        "deletes a chat",
        1,
        (place) => place.device.engine.QEPConversation.deleteConversation(pick(chatsOf(place))),
      ],
      [
        "clears a chat",
        1,
        (place) => place.device.engine.QEPConversation.clearHistoryMessage(pick(chatsOf(place))),
      ],
      [
        "edits",
        2,
        (place) =>
          withMessage(
            place,
            (message) =>
              message.modifyMessage({
                payload: { text: `${textOf(message)}, ${place.name} ${(textCount += 1)}` },
              }),
            "out",
          ),
      ],
      ["mutes a chat", 1, (place) => place.device.listed(pick(chatsOf(place)))?.muteConversation()],
      [
        "founds the club",
        4,
        ({ device }) =>
          device.client.createGroup({
            groupID: clubID,
            name: `Club ${(textCount += 1)}`,
            type: "Public",
            joinOption: "FreeAccess",
            memberList: [{ userID: anna.userID }, { userID: carl.userID }],
          }),
      ],
      ["dissolves the club", 2, ({ device }) => device.client.dismissGroup(clubID)],
      [
        "takes Carl out of a group",
        1,
        ({ device }) =>
          device.client.deleteGroupMember({ groupID: pickGroup(), userIDList: [carl.userID] }),
      ],
      [
        "takes Carl into a group",
        2,
        ({ device }) =>
          device.client.addGroupMember({ groupID: pickGroup(), userIDList: [carl.userID] }),
      ],
      ["leaves a group", 2, ({ device }) => device.client.quitGroup(pickGroup())],
      ["joins a group", 4, ({ device }) => device.client.joinGroup({ groupID: pickGroup() })],
      [
        "hands the group over",
        1,
        ({ device }) =>
          device.client.changeGroupOwner({
            groupID,
            newOwnerID: pick([anna, ben, carl]).userID,
          }),
      ],
      ["joins a live group", 4, ({ device }) => device.client.joinGroup({ groupID: pick(shows) })],
      ["leaves a live group", 2, ({ device }) => device.client.quitGroup(pick(shows))],
      ["talks in a live group", 3, (place) => say(place, `GROUP${pick(shows)}`)],
      [
        "loads the page anew while the group gets new names",
        6,
        async (place) => {
          // A spare page can be used once. Places without one skip the step.
          const page = sparePages.get(place);
          if (!page) return;

          // Taken out before the first wait, so that the same step, drawn again in the meantime,
          // can't use the page twice.
          sparePages.delete(place);
          const { session } = place.device;
          // Not waited for: the new page already logs in while the old one is still leaving.
          void place.device.logOut();
          // Slowed down before the log-in starts, so that loading takes long enough for the
          // renames to fall into it. The line stays slow until a later step or the end of the run
          // restores it.
          place.line.bytesPerSecond = SLOW_LINE_BYTES_PER_SECOND;
          // Started without waiting. The five rounds of renames below are meant to run while this
          // page is still loading.
          const loading = TestDevice.logIn(session, place.line.port, page);
          for (let count = 0; count < 5; count += 1) {
            await pause(random() * LONGEST_LOADING_MS);
            // Only its owner may.
            await Promise.allSettled(places.map(renameGroup));
          }
          // Until here other steps drawn for this place still use the old device.
          place.device = await loading;
          // The new page would start numbering from the beginning again, so it too gets a stretch
          // of its own.
          numberApart(place.device);
        },
      ],
      ["loses the line", 2, ({ line }) => line.cut()],
      ["has a slow line", 1, ({ line }) => void (line.bytesPerSecond = SLOW_LINE_BYTES_PER_SECOND)],
      [
        "has a good line",
        3,
        ({ line }) => {
          // A good line needs both: mending undoes a cut but leaves the speed as it is.
          line.mend();
          line.bytesPerSecond = Infinity;
        },
      ],
    ];
    // Repeats each step as often as its weight says, so that a plain pick from the table respects
    // the weights.
    const table = steps.flatMap((step) => Array<(typeof steps)[0]>(step[1]).fill(step));

    const pending: Promise<unknown>[] = [];
    for (let count = 0; count < Number(STEPS); count += 1) {
      const [name, , step] = pick(table);
      const place = pick(places);
      // Serves success and refusal alike. As it also handles rejections, none of the pending
      // promises can fail the test.
      const tell = (result: unknown) =>
        console.log(`${seed} ${place.name} ${name}: ${String(result)}`);
      tell("...");
      // Much of it is refused: whoever has left the group can't write there.
      pending.push(
        Promise.resolve(place)
          .then(step)
          .then(() => tell("done"), tell),
      );
      // Waits a moment, not for the step to finish. The next one may hit the same device halfway
      // through.
      await pause(random() * LONGEST_PAUSE_MS);
    }
    // Has to come before waiting for the pending steps, since some of them may hang on a line that
    // is cut.
    for (const { line } of places) {
      line.mend();
      line.bytesPerSecond = Infinity;
    }
    // A page that is being loaded replaces its device within its step, so places hold their final
    // devices only after this.
    await Promise.all(pending);
    // Where somebody has whispered last, the own list shows that.
    for (const { device } of places) {
      // Whoever isn't in the group at the end is refused here, and that is expected.
      for (const chat of [group, `GROUP${clubID}`]) await device.say(chat, "Bye").catch(() => {});
    }

    for (const session of [anna, ben, carl]) {
      // Connects to the service directly instead of through a test line. What it shows was told
      // anew and serves as the measure for the older devices.
      const fresh = await TestDevice.logIn(session, service.port);
      const own = places.filter(({ device }) => device.userID === session.userID);
      // Lists come before chats, because the list strings contain unread counts, and opening the
      // chats below may change these.
      for (const { name, device } of own) {
        await compare(
          expect,
          `${name}: list`,
          () => listOf(device),
          () => listOf(fresh),
        );
        await compare(
          expect,
          `${name}: groups`,
          () => groupsOf(device),
          () => groupsOf(fresh),
        );
      }
      // Which chats there are depends on the user alone, so the first of his devices can stand for
      // all. Those the fresh device doesn't list are left out.
      for (const chat of chatsOf(own[0]).filter((id) => fresh.listed(id))) {
        await fresh.open(chat);
        // Loads the history up to its beginning, so that the older devices are measured against
        // all of it.
        await fresh.scrollToTop();
        const told = () => messagesOf(fresh);
        for (const { name, device } of own) {
          // What was said before somebody left the group stays on the devices that he had.
          const shown = () => last(messagesOf(device), told().length);
          // An open chat is checked as it stands before anything loads it again, to see whether
          // live updates alone kept it right. It may have loaded less: with 20 messages shown and
          // 50 told, the last 20 are compared.
          if (device.openChat === chat) {
            await compare(expect, `${name}: open ${chat}`, shown, () =>
              last(told(), shown().length),
            );
          }
          // Closes the chat first, so that opening it again is a real change even where it was
          // open already.
          await device.open("");
          await device.open(chat);
          await device.scrollToTop();
          await compare(expect, `${name}: ${chat}`, shown, told);
        }
      }
      // Leaves before the next user is checked, so that no more than one fresh device is logged in
      // at a time.
      await fresh.logOut();
    }
    const [show] = shows;
    // Everybody joins again, because the random steps left people inside or outside the live group
    // at will.
    for (const { device } of places) await device.client.joinGroup({ groupID: show });
    // Their owner may also write into those that he doesn't look into.
    for (const { name, device } of places.filter((place) => place !== bens)) {
      const listed = () => liveGroupsOf(device);
      await compare(expect, `${name}: live groups`, listed, () => [`GROUP${show}`]);
    }
    for (const speaker of places) {
      await say(speaker, `GROUP${show}`);
      for (const { name, device } of places) {
        // The list shows the sender in front of the text, so what follows the last colon is
        // compared. Names and numbers contain no colon themselves.
        const heard = () => [device.listed(`GROUP${show}`)?.getLastMessageText().split(":").at(-1)];
        // Nothing else writes any more, so the counter still holds the number of the text just
        // sent.
        const said = () => [`${speaker.name} ${textCount}`];
        await compare(expect, `${name}: live group`, heard, said);
      }
    }
    // The device logs out while its line is still there to carry it, and then the line is closed.
    for (const { device, line } of places) {
      await device.logOut();
      line.close();
    }
  },
);

async function compare(
  expect: ExpectStatic,
  what: string,
  shown: () => unknown[],
  told: () => unknown[],
): Promise<void> {
  // Waits until both sides agree and swallows the timeout. The soft check then reports the
  // difference under its name and lets the run go on, so one run can show several differences.
  // Both sides are read anew at each try, as either may still change.
  await vi.waitFor(() => expect(shown()).toEqual(told()), SETTLING_MS).catch(() => {});
  expect.soft(shown(), what).toEqual(told());
}

function last<Item>(items: readonly Item[], count: number): Item[] {
  // Counts from the front because slice(-0) would return everything: a count of 0 starts at the
  // length and gives an empty list. For 5 out of 3 items it starts at 0 and gives all three.
  return items.slice(items.length - Math.min(count, items.length));
}

/** One without messages may be gone at the next log-in. */
function listOf({ engine }: TestDevice): string[] {
  // Entries with another operationType or without a last message are left out. Sorting takes the
  // order of the list out of the comparison, while names, unread counts, texts, pins and mutes
  // stay in.
  return engine.QEPStore.getData("conversation", "conversationList")
    .filter(({ conversationID }) => !isLiveGroup(conversationID))
    .filter(({ operationType, lastMessage }) => operationType === 0 && lastMessage.type)
    .map((model) =>
      [
        model.conversationID,
        model.getShowName(),
        model.unreadCount,
        model.getLastMessageText(),
        model.isPinned && "pinned",
        model.isMuted && "muted",
      ].join(" "),
    )
    .toSorted();
}

/** Their conversations are there for as long as somebody looks into them. */
function liveGroupsOf({ engine }: TestDevice): string[] {
  // Reduced to the IDs, since the check that uses them asks solely which live groups are there.
  return engine.QEPStore.getData("conversation", "conversationList")
    .map(({ conversationID }) => conversationID)
    .filter(isLiveGroup);
}

function isLiveGroup(conversationID: string): boolean {
  return conversationID.startsWith("GROUPlive-");
}

/** Whoever looks into a live group has it on his list. */
function groupsOf({ engine }: TestDevice): string[] {
  // Includes the user's own role and the number of members, so a missed joining, leaving or
  // handing over shows even where the name is right.
  return engine.QEPStore.getData("group", "groupList")
    .filter(({ type }) => type !== "AVChatRoom")
    .map(({ name, ownerID, selfInfo, memberCount }) =>
      [name, ownerID, selfInfo.role, memberCount].join(" "),
    )
    .toSorted();
}

/** A message that failed is only where it was written, and a whisper where it was heard. */
function messagesOf({ messages }: TestDevice): string[] {
  // Isn't sorted, unlike the lists above: the order of messages is part of what has to agree.
  return messages
    .filter(
      (message) =>
        message.status === "success" && !message.isDeleted && !message.getMessage()._onlineOnlyFlag,
    )
    .map((message) => {
      // A reaction that everybody took back may remain with a count of 0 on a device that saw it,
      // while a fresh one needn't know of it. Such entries are skipped.
      const reactions = message.reactionList
        .filter(({ totalUserCount }) => totalUserCount > 0)
        .map((reaction) => `, ${reaction.totalUserCount} ${reaction.reactedByMyself}`);
      return textOf(message) + reactions.join("");
    });
}

/*
 * Builds the messaging services around one database and connects them by handing each the ones it
 * depends on. Construction runs from the basic stores, through users, groups and messages, to the
 * topics that answer commands, which are collected in one command table. Services that several
 * topics need are created once and shared, so that they work on the same state. The order of the
 * statements follows the dependencies: a constant can't be used before its own line has run.
 */
import type { Accounts } from "../accounts/accounts.ts";
import type { Database } from "../database/database.ts";
import { StoredFiles } from "../files/stored-files.ts";
import { Uploads } from "../files/uploads.ts";
import { CommandTable } from "./commands.ts";
import { Configuration } from "./configuration.ts";
import { Conversations } from "./conversations/conversations.ts";
import { ConversationList } from "./conversations/list.ts";
import { ConversationPins } from "./conversations/pins.ts";
import { ReadState } from "./conversations/read-state.ts";
import { RemindTypes } from "./conversations/remind-types.ts";
import { Deliveries } from "./deliveries.ts";
import { GroupApplications } from "./groups/applications.ts";
import { Departures } from "./groups/departures.ts";
import { GroupAttributes } from "./groups/group-attributes.ts";
import { GroupCounters } from "./groups/group-counters.ts";
import { GroupMembers } from "./groups/group-members.ts";
import { GroupNews } from "./groups/group-news.ts";
import { GroupProfiles } from "./groups/group-profiles.ts";
import { Groups } from "./groups/groups.ts";
import { LiveGroups } from "./groups/live-groups.ts";
import { LiveRooms } from "./groups/live-rooms.ts";
import { Membership } from "./groups/membership.ts";
import { LogIns } from "./log-ins.ts";
import { MessageDeletion } from "./messages/deleting.ts";
import { GroupMessages } from "./messages/group-messages.ts";
import { Invitations } from "./messages/invitations.ts";
import { MessageExtensions } from "./messages/message-extensions.ts";
import { MessageHistory } from "./messages/history.ts";
import { Mentions } from "./messages/mentions.ts";
import { MergedMessages } from "./messages/merged-messages.ts";
import { MessageModification } from "./messages/modification.ts";
import { NamedMessages } from "./messages/named-messages.ts";
import { OfflineMessages } from "./messages/offline.ts";
import { OneToOneMessages } from "./messages/one-to-one.ts";
import { Quotes } from "./messages/quotes.ts";
import { PinnedMessages } from "./messages/pinned-messages.ts";
import { Reactions } from "./messages/reactions.ts";
import { ReadReceipts } from "./messages/read-receipts.ts";
import { RepeatedMessages } from "./messages/repeated-messages.ts";
import { MessageRevocation } from "./messages/revoking.ts";
import { StoredMessages } from "./messages/stored-messages.ts";
import { Streams } from "./messages/streams.ts";
import { Translation } from "./messages/translating.ts";
import { VoiceToText } from "./messages/voice-to-text.ts";
import { Blacklist } from "./friends/blacklist.ts";
import { FriendGroups } from "./friends/friend-groups.ts";
import { FriendLists } from "./friends/friend-lists.ts";
import { FriendRequests } from "./friends/friend-requests.ts";
import { Friends } from "./friends/friends.ts";
import { Profiles } from "./users/profiles.ts";
import { OnlineStatus } from "./users/status.ts";
import { TalkPermissions } from "./friends/talk-permissions.ts";
import { GroupSearch } from "./search/group-search.ts";
import { MessageFinder } from "./search/message-finder.ts";
import { MessageIndex } from "./search/message-index.ts";
import { MessageSearch } from "./search/message-search.ts";
import { UserSearch } from "./search/user-search.ts";
import { Positions } from "./positions.ts";
import { Pushes } from "./pushes.ts";

/** Everything that answers commands, without the sockets that bring them. */
export interface Messaging {
  /**
   * The same instance that the services here were built with, so callers that use it work with the
   * same positions.
   */
  readonly positions: Positions;
  readonly profiles: Profiles;
  readonly permissions: TalkPermissions;
  readonly conversations: Conversations;
  readonly status: OnlineStatus;
  readonly deliveries: Deliveries;
  /**
   * Streams and deliveries have registered with this instance to hear when a client's log-in ends,
   * so log-ins have to be ended through it.
   */
  readonly logIns: LogIns;
  readonly pushes: Pushes;
  readonly liveGroups: LiveGroups;
  readonly applications: GroupApplications;
  /**
   * Not in the command table itself; among the topics, the group members are given it.
   */
  readonly departures: Departures;
  readonly friendRequests: FriendRequests;
  /**
   * The store that uploads was created with, so both refer to the same files.
   */
  readonly files: StoredFiles;
  readonly uploads: Uploads;
  /**
   * Created last, because it takes the finished topics.
   */
  readonly commands: CommandTable;
}

/** Creates the topics and hands each what it needs of the others. */
export function createMessaging(database: Database, accounts: Accounts): Messaging {
  // Comes first, as most of the other services take it, from the friend lists to the message
  // search.
  const positions = new Positions(database);
  const friendLists = new FriendLists(database, positions);
  const profiles = new Profiles(database, friendLists);
  const friendGroups = new FriendGroups(database, friendLists);
  const blacklist = new Blacklist(database, positions, profiles);
  // Takes the blacklist and the friend lists, so it has to follow both. One-to-one messages,
  // streams, modification and friend requests all share it, which keeps their answers to who may
  // write to whom the same.
  const permissions = new TalkPermissions(database, accounts, profiles, blacklist, friendLists);

  const deliveries = new Deliveries(database, positions);
  const logIns = new LogIns(database, positions);
  // Connected here because deliveries are created before the log-ins and aren't given them.
  // Without this line they would not hear that a client is gone.
  logIns.onEnd((instance) => deliveries.handleEnd(instance));
  // Needs both the log-ins and the deliveries, and is in turn needed by the online status and the
  // departures.
  const pushes = new Pushes(database, positions, logIns, deliveries);
  const status = new OnlineStatus(database, profiles, logIns, pushes);

  // Shared by the groups, the group news and the live groups. It is created apart from them, as
  // the groups and the news need it before the live groups can exist.
  const liveRooms = new LiveRooms();
  const groups = new Groups(database, liveRooms);
  const conversations = new Conversations(database, positions, profiles, groups);
  // The one store of messages that sending, history, search in conversations, revoking and streams
  // are built upon, directly or through others.
  const messages = new StoredMessages(database, positions);
  // Given to the topics that act on a message that exists already: deletion, reactions, read
  // receipts and extensions.
  const namedMessages = new NamedMessages(profiles, permissions, groups, conversations, messages);
  const mentions = new Mentions(database);
  const pinnedMessages = new PinnedMessages(database, profiles, groups, conversations, messages);
  // Passed on under the shorter name news to the live groups, membership, departures, applications
  // and the two topics for group profiles and members.
  const groupNews = new GroupNews(positions, profiles, groups, messages, liveRooms);
  const liveGroups = new LiveGroups({
    database,
    profiles,
    groups,
    rooms: liveRooms,
    news: groupNews,
    logIns,
  });
  // Used by departures, applications, group profiles and group members, so joining and leaving go
  // through one instance whichever of them starts it.
  const membership = new Membership({
    positions,
    accounts,
    profiles,
    friendLists,
    blacklist,
    conversations,
    groups,
    news: groupNews,
  });
  // Has to come after the live groups and the membership, both of which it takes.
  const departures = new Departures({
    database,
    pushes,
    groups,
    membership,
    news: groupNews,
    liveGroups,
  });
  const applications = new GroupApplications({
    database,
    positions,
    profiles,
    blacklist,
    groups,
    membership,
    news: groupNews,
  });

  // Held in a constant because it is needed twice: as a topic in the command table and in the
  // result.
  const friendRequests = new FriendRequests({
    database,
    positions,
    profiles,
    friendLists,
    friendGroups,
    blacklist,
    permissions,
  });

  // The finder is built upon this index, and the message search is later given only the finder.
  const messageIndex = new MessageIndex(database);
  const messageFinder = new MessageFinder(database, messageIndex, profiles);

  const files = new StoredFiles(database);
  const uploads = new Uploads(files);

  // A topic in its own right, but created ahead of the table because deletion takes it as well.
  const conversationList = new ConversationList({
    database,
    positions,
    profiles,
    friendLists,
    groups,
    conversations,
    messages,
  });
  // Created before the repeated messages, which take it, and then listed as a topic. Both places
  // have to get the same instance.
  const deletion = new MessageDeletion(conversations, messages, namedMessages, conversationList);
  const repeated = new RepeatedMessages(conversations, messages, deletion);

  // The same instance goes to both kinds of sending and to modification, so that an invitation is
  // handled with the same state when it is sent and when it is changed.
  const invitations = new Invitations(database);
  const quotes = new Quotes(database, profiles, messages);
  // Streams send through this instance and the one for groups below, so a message with a stream
  // passes through the same sending code as any other.
  const oneToOneMessages = new OneToOneMessages({
    positions,
    profiles,
    permissions,
    conversations,
    messages,
    invitations,
    repeated,
    quotes,
  });
  // Unlike the one-to-one messages it takes mentions and live groups, and it is given the groups
  // in place of permissions and conversations.
  const groupMessages = new GroupMessages({
    positions,
    profiles,
    groups,
    messages,
    mentions,
    liveGroups,
    invitations,
    repeated,
    quotes,
  });

  // Every topic whose commands are to be answered has to be in this list; creating it above isn't
  // enough. Those created right here are used by no other service, while the named ones are shared
  // with others or returned. A new topic that others depend on therefore needs a constant further
  // up.
  const commands = new CommandTable(database, [
    oneToOneMessages,
    groupMessages,
    new Streams({
      database,
      profiles,
      permissions,
      groups,
      conversations,
      messages,
      oneToOneMessages,
      groupMessages,
      logIns,
    }),
    new MessageHistory(positions, profiles, groups, conversations, messages),
    new OfflineMessages({ database, positions, deliveries, profiles, conversations, mentions }),
    new MessageModification(permissions, groups, conversations, messages, quotes, invitations),
    deletion,
    new MessageRevocation({
      positions,
      profiles,
      groups,
      conversations,
      messages,
      pinnedMessages,
      mentions,
      liveGroups,
    }),
    pinnedMessages,
    new Reactions(database, positions, namedMessages),
    new ReadReceipts({ database, positions, groups, conversations, messages, namedMessages }),
    new Translation(),
    new VoiceToText(),
    new MessageExtensions(database, namedMessages),
    new MergedMessages(database),
    mentions,
    conversationList,
    new ReadState(groups, conversations, messages),
    new ConversationPins(conversations),
    new RemindTypes(database, conversations),
    new GroupProfiles({
      positions,
      conversations,
      messages,
      groups,
      membership,
      news: groupNews,
      liveGroups,
    }),
    new GroupMembers({
      conversations,
      status,
      groups,
      membership,
      departures,
      applications,
      news: groupNews,
      liveGroups,
    }),
    liveGroups,
    applications,
    new GroupAttributes(database, groups, groupNews),
    new GroupCounters(database, groups, groupNews),
    profiles,
    new Friends(profiles, friendLists, friendGroups),
    friendRequests,
    friendGroups,
    blacklist,
    status,
    uploads,
    new MessageSearch({
      database,
      positions,
      profiles,
      groups,
      conversations,
      finder: messageFinder,
    }),
    new UserSearch(database),
    new GroupSearch(database, profiles, groups),
    new Configuration(),
  ]);
  // Returns only what is used from outside this function. Services such as the groups, the
  // conversation list or the stored messages stay reachable through the topics that hold them.
  return {
    positions,
    profiles,
    permissions,
    conversations,
    status,
    deliveries,
    logIns,
    pushes,
    liveGroups,
    applications,
    departures,
    friendRequests,
    files,
    uploads,
    commands,
  };
}

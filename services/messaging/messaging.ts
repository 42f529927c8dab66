import type { Database } from "../database/database.ts";
import { CommandTable } from "./commands.ts";
import { Configuration } from "./configuration.ts";
import { ConversationList } from "./conversations/list.ts";
import { ConversationPins } from "./conversations/pins.ts";
import { ReadState } from "./conversations/read-state.ts";
import { RemindTypes } from "./conversations/remind-types.ts";
import { Deliveries } from "./deliveries.ts";
import { LogIns } from "./log-ins.ts";
import { GroupMessages } from "./messages/groups.ts";
import { MessageHistory } from "./messages/history.ts";
import { MessageModification } from "./messages/modification.ts";
import { OfflineMessages } from "./messages/offline.ts";
import { OneToOneMessages } from "./messages/one-to-one.ts";
import { Blacklist } from "./people/blacklist.ts";
import { FriendGroups } from "./people/friend-groups.ts";
import { FriendRequests } from "./people/friend-requests.ts";
import { Friends } from "./people/friends.ts";
import { Profiles } from "./people/profiles.ts";
import { OnlineStatus } from "./people/status.ts";
import { Positions } from "./positions.ts";
import { Pushes } from "./pushes.ts";

/** Everything that answers commands, without the sockets that bring them. */
export interface Messaging {
  readonly positions: Positions;
  readonly profiles: Profiles;
  readonly friends: Friends;
  readonly status: OnlineStatus;
  readonly deliveries: Deliveries;
  readonly logIns: LogIns;
  readonly pushes: Pushes;
  readonly commands: CommandTable;
}

/** Creates the topics and hands each what it needs of the others. */
export function createMessaging(database: Database): Messaging {
  const positions = new Positions(database);
  const profiles = new Profiles(database);
  const blacklist = new Blacklist(database);
  const friends = new Friends(database);
  const conversations = new ConversationList(database);
  const deliveries = new Deliveries(database);
  const logIns = new LogIns(database, positions);
  const pushes = new Pushes(database, positions, logIns, deliveries);
  const status = new OnlineStatus(database, profiles, logIns, pushes);

  const commands = new CommandTable(database, [
    new OneToOneMessages(database),
    new GroupMessages(database),
    new MessageHistory(database),
    new OfflineMessages(database, deliveries),
    new MessageModification(database),
    conversations,
    new ReadState(database),
    new ConversationPins(database),
    new RemindTypes(database),
    profiles,
    friends,
    new FriendRequests(database),
    new FriendGroups(database),
    blacklist,
    status,
    new Configuration(),
  ]);
  return { positions, profiles, friends, status, deliveries, logIns, pushes, commands };
}

/*
 * Puts the service together and takes it apart again. The database is opened first and closed
 * last, since nearly everything else is built on it. Messaging comes next, then the robots, then
 * accounts, files and calls, and only when all of them exist does the web server begin to listen.
 * One port serves everything: plain requests go to the list of routes, upgrades to calls or
 * messaging. A failure on the way closes the database and reaches the caller as a start problem.
 */
import { isIPv6, type AddressInfo } from "node:net";
import { Accounts } from "./accounts/accounts.ts";
import { Avatars } from "./accounts/avatars.ts";
import { cancelAccount } from "./accounts/cancellation.ts";
import { AccountRoutes, type AccountServices } from "./accounts/routes.ts";
import { Sessions } from "./accounts/sessions.ts";
import {
  readSignatureKey,
  UserSignatures,
  type SignatureCheck,
} from "./accounts/user-signature.ts";
import type { Database } from "./database/database.ts";
import { openDatabase } from "./database/open.ts";
import { FileRoutes } from "./files/file-routes.ts";
import { FileStore } from "./files/file-store.ts";
import { freeSpaceOf } from "./free-space.ts";
import { tryPort } from "./media/forwarding/udp-sockets.ts";
import { Media } from "./media/media.ts";
import { ClientRequests } from "./messaging/client-requests.ts";
import { answerClientSupport } from "./messaging/client-support.ts";
import { createMessaging } from "./messaging/messaging.ts";
import { SocketServer } from "./messaging/socket-server.ts";
import { PageFiles } from "./page/page.ts";
import { allRobots } from "./robots/all-robots.ts";
import { Robots } from "./robots/robots.ts";
import type { Settings } from "./settings.ts";
import { toStartProblem } from "./start-problem.ts";
import { StorageAllowance } from "./storage-allowance.ts";
import { TestHooks } from "./test-hooks.ts";
import { OwnPage } from "./web/own-page.ts";
import { findConnectionLimit, Places } from "./web/places.ts";
import { createWebServer, type WebRoute } from "./web/web-server.ts";

/** Ten of the largest files that clients send. */
const MAX_FILE_BYTES_PER_HOUR = 1000 * 1024 * 1024;

/** Added to a user's number, it gives one of 15 digits, as media clients need it. */
const FIRST_MEDIA_NUMBER = 100_000_000_000_000;

/** Whoever listens there also answers under the name that browsers trust with microphone and camera. */
const HOSTS_WITH_LOCALHOST = new Set(["127.0.0.1", "::1", "0.0.0.0", "::"]);

export interface Service {
  readonly port: number;
  /** Where the page opens on this machine. */
  readonly address: string;
  /** Loads what calls need. It takes a moment, which the first caller should not have to wait. */
  prepareCalls(): void;
  stop(): Promise<void>;
}

/** Throws a `StartProblem` when the machine or the data folder is in the way. */
export async function startService(settings: Settings): Promise<Service> {
  let database: Database | undefined;
  try {
    database = openDatabase(settings.dataFolder);
    // Without `await` here, a failed start would leave this function before the `catch` could
    // close the database.
    return await startWith(database, settings);
  } catch (error) {
    // What goes wrong in closing follows from the first error.
    await database?.close().catch(() => {});
    throw toStartProblem(error, settings);
  }
}

/** Starts everything on one port: the page, the account service and the messaging sockets. */
async function startWith(database: Database, settings: Settings): Promise<Service> {
  const accounts = new Accounts(database);
  const messaging = createMessaging(database, accounts);
  const { profiles, permissions, status } = messaging;

  // Robots look for interrupted answers within 60 seconds before the newest stored message. If an
  // answer broke off at second 100 and a new message were stored at second 500 first, the search
  // would begin near 440 and miss it.
  const robots = new Robots(database, messaging, allRobots);

  // A disk that takes nothing is noticed now, and not by whoever logs in first.
  database.change(() => messaging.positions.next());
  await database.saved();

  const sessions = new Sessions(database, settings.sessionLifetimeSeconds * 1000);
  const signatures = new UserSignatures(
    await readSignatureKey(settings.dataFolder),
    settings.signatureLifetimeSeconds * 1000,
  );
  // The port is asked for at each use, because `webServer` is declared further down and, with port
  // 0 in the settings, the system picks one only when listening begins.
  const avatars = new Avatars(settings.dataFolder, () => portOf(webServer.address()));
  const fileAllowance = new StorageAllowance(MAX_FILE_BYTES_PER_HOUR);
  const freeSpace = freeSpaceOf(settings.dataFolder);
  const fileStore = new FileStore(settings.dataFolder, messaging.files, freeSpace);
  await fileStore.open();

  // A signature can outlast its account, so the account is looked at first. Messaging and calls
  // share this check.
  const checkSignature = (signature: string, userId: string, appId: number): SignatureCheck =>
    accounts.isActive(userId) ? signatures.check(signature, userId, appId) : { state: "refused" };
  const clientRequests = new ClientRequests(database, messaging, {
    presenceIntervalSeconds: settings.presenceIntervalSeconds,
    checkSignature,
  });
  // Messaging sockets, calls and the web server share these places, so they all draw on one
  // connection limit.
  const places = new Places(findConnectionLimit());
  const sockets = new SocketServer(clientRequests, places);
  const media = new Media(
    { host: settings.mediaHost, ports: settings.mediaPorts, hostNames: settings.hostNames },
    settings.mediaRelay,
    {
      checkSignature,
      // Number 42 becomes "100000000000042". Such sums stay far below the largest safe integer, so
      // no digit is lost.
      tinyIdOf: (userId) => String(FIRST_MEDIA_NUMBER + Number(profiles.senderOf(userId).tinyId)),
    },
    places,
  );

  const accountServices: AccountServices = {
    database,
    accounts,
    sessions,
    signatures,
    avatars,
    fileAllowance,
    freeSpace,
    permissions,
    profiles,
    cancelAccount: (userId) =>
      cancelAccount(userId, {
        database,
        accounts,
        sessions,
        signatures,
        avatars,
        messaging,
        media,
      }),
  };
  const accountRoutes = new AccountRoutes(accountServices);
  const testHooks = new TestHooks(accountServices, messaging, clientRequests, media);
  const page = new PageFiles(settings.pageFolder);
  const fileRoutes = new FileRoutes(messaging.uploads, messaging.files, fileStore, fileAllowance);
  const routes: WebRoute[] = [
    (request) => fileRoutes.answer(request),
    (request) => avatars.answer(request),
    // The account routes refuse every path under "/api/" that they don't know.
    (request) => media.answer(request),
    (request) => accountRoutes.answer(request),
    (request) => answerClientSupport(request),
    (request) => (settings.hasTestHooks ? testHooks.answer(request) : undefined),
    (request) => page.answer(request),
  ];

  // Upgrades that `media` doesn't claim go to the messaging sockets.
  const webServer = createWebServer(
    new OwnPage([settings.host, ...settings.hostNames]),
    routes,
    (request, socket, firstBytes) =>
      (media.isFor(request) ? media : sockets).handleUpgrade(request, socket, firstBytes),
    { places },
  );
  // `listen` reports a port in use by an event and doesn't throw, so the event has to reject the
  // promise.
  await new Promise<void>((resolve, reject) => {
    webServer.once("error", reject);
    webServer.listen(settings.port, settings.host, resolve);
  });
  try {
    // The set tries four zeros, which stand for any free port, just once. The web server listens
    // already and `startService` closes only the database, so a failure has to close the server
    // here.
    for (const port of new Set(settings.mediaPorts)) await tryPort(settings.mediaHost, port);
  } catch (error) {
    webServer.close();
    throw error;
  }

  const port = portOf(webServer.address());
  return {
    port,
    address: `http://${nameOnThisMachine(settings.host)}:${port}`,
    prepareCalls: () => media.prepare(),
    async stop() {
      // This refuses new connections at once but resolves only when the old ones are gone. Waiting
      // for it right away could hang: `closeAllConnections` leaves upgraded sockets open, so
      // `media` and `sockets` have to close theirs first.
      const closed = new Promise((resolve) => webServer.close(resolve));
      await media.close();
      await sockets.close();
      webServer.closeAllConnections();
      await closed;
      status.stop();
      // Answers are cancelled while the database is still open. What is stored unfinished is
      // completed at the next start.
      robots.stop();
      await database.close();
    },
  };
}

function nameOnThisMachine(host: string): string {
  if (HOSTS_WITH_LOCALHOST.has(host)) return "localhost";
  // The colons of an IPv6 address would run into the port, so a URL needs brackets around it.
  return isIPv6(host) ? `[${host}]` : host;
}

/**
 * Before the server listens, its address is null, which gives 0.
 */
function portOf(address: AddressInfo | string | null): number {
  return typeof address === "object" && address ? address.port : 0;
}

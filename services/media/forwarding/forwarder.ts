/*
 * Turns commands and UDP datagrams into forwarded sound and picture, with answers and events going
 * out as news through `tell`. Feed commands tie an SSRC of a sending connection to a source, show
 * commands tie sources to an SSRC of a receiving one, and either creates a source that doesn't
 * exist yet. A datagram finds its connection by the address it came from, which a successful check
 * must have registered first: so opening comes before checks, and checks before handshake and
 * media. Timers work on the same maps of connections and sources to send feedback and reports,
 * share out the lines and tell the load.
 */
import { performance } from "node:perf_hooks";
import { occupy } from "./bad-network.ts";
import { allowAccount, type AccountAllowances } from "./client-allowances.ts";
import { Connection } from "./connection.ts";
import { Downlink } from "./downlink.ts";
import { shareLines } from "./line-sharing.ts";
import type { ClientEnd, Feed, ForwardingCommand, ForwardingNews, Showing } from "./messages.ts";
import { Neighbours } from "./neighbours.ts";
import { readConnectionCheck, SecureTransport } from "./secure-transport.ts";
import { Source } from "./source.ts";
import { UdpSockets, type Way } from "./udp-sockets.ts";
import { Uplink } from "./uplink.ts";
import { setInterval, setTimeout } from "../../unattended.ts";

const FEEDBACK_INTERVAL_MS = 50;
/**
 * Also how often silent connections are looked for and the load is told.
 */
const REPORT_INTERVAL_MS = 1000;
/** Publishers change what their encoders do as often. */
const SHARE_INTERVAL_MS = 250;
/** When a line gets narrower. Clients can say so again and again. */
const SHARE_DELAY_MS = 20;
/** That have come last. */
const MAX_ACCOUNTS = 1000;

export interface ForwarderSettings {
  readonly host: string;
  readonly port: number;
}

/** Hands each packet of a source on to whoever is shown it. Knows connections and SSRCs, but no people and no rooms. */
export class Forwarder {
  private readonly sockets: UdpSockets;
  /**
   * By the number that commands and news use for a connection.
   */
  private readonly connections = new Map<number, Connection>();
  /**
   * By ufrag, the only thing a first check has to tell whose it is.
   */
  private readonly connectionsByName = new Map<string, Connection>();
  /** By the address from which a valid check came. Nobody else can take it while the connection lasts. */
  private readonly connectionsByWay = new Map<string, Connection>();
  /** Also of those who have just left: else whoever comes again and again would begin anew each time. */
  private readonly accounts = new Map<string, AccountAllowances>();
  /**
   * Filled on demand by `sourceOf`, emptied only by "remove-source": a source outlives the
   * connections that feed or show it.
   */
  private readonly sources = new Map<number, Source>();
  /**
   * Takes a lookup instead of a source, because sources come and go while this object stays.
   */
  private readonly neighbours = new Neighbours((id) => this.sources.get(id));
  /**
   * The reading at which the current span of load measurement began.
   */
  private lastUse = performance.eventLoopUtilization();
  private otherWork: NodeJS.Timeout | undefined;
  private shareTimer: NodeJS.Timeout | undefined;
  private readonly timers: readonly NodeJS.Timeout[];

  constructor(
    settings: ForwarderSettings,
    private readonly tell: (news: ForwardingNews) => void,
  ) {
    this.sockets = new UdpSockets(
      settings.host,
      settings.port,
      (datagram, way) => {
        try {
          this.handleDatagram(datagram, way);
        } catch {
          // Anybody can send anything; what can't be read or decrypted is dropped without a word.
        }
      },
      (datagram, way) => this.findUser(datagram, way),
    );
    this.timers = [
      setInterval(() => this.sendFeedback(), FEEDBACK_INTERVAL_MS),
      setInterval(() => this.sendReports(), REPORT_INTERVAL_MS),
      setInterval(() => this.shareLines(), SHARE_INTERVAL_MS),
      setInterval(() => this.tellLoad(), REPORT_INTERVAL_MS),
    ];
  }

  /**
   * Commands for a connection or source that isn't known do nothing. Opening goes on in the
   * background and can't reject, since `open` turns its failures into news.
   */
  handleCommand(command: ForwardingCommand): void {
    switch (command.type) {
      case "open":
        void this.open(command.connection, command.client);
        return;
      case "close":
        this.close(command.connection);
        return;
      case "feed":
        this.feed(command.feed);
        return;
      case "remove-source":
        // Ended while it can still be found: after the deletion nothing here leads to it any more.
        this.sources.get(command.source)?.end();
        this.sources.delete(command.source);
        this.neighbours.removeSource(command.source);
        return;
      case "expect":
        this.sources.get(command.source)?.expectPacket();
        return;
      case "show":
        this.show(command.showing);
        return;
      case "remove-stream":
        this.connections.get(command.connection)?.removeDownlink(command.ssrc);
        return;
      case "meet":
        this.neighbours.add(command.neighbour);
        return;
      case "count":
        this.tellFigures();
        return;
      case "disturb":
        this.sockets.disturb(command.disturbance);
        // Each disturbance replaces the busy work of the one before instead of adding to it.
        clearInterval(this.otherWork);
        this.otherWork = occupy(command.disturbance.busyPercent);
    }
  }

  async stop(): Promise<void> {
    this.timers.forEach(clearInterval);
    clearInterval(this.otherWork);
    clearTimeout(this.shareTimer);
    this.neighbours.close();
    await this.sockets.close();
  }

  /**
   * Ends in exactly one of two news, "opened" or "not-opened", for whoever waits on this
   * connection number.
   */
  private async open(id: number, client: ClientEnd): Promise<void> {
    try {
      const addresses = await this.sockets.open();
      if (addresses.length === 0) throw new Error("The machine has no address for it");
      const fingerprint = await SecureTransport.fingerprint();
      const connection = new Connection(
        client,
        this.allowancesOf(client),
        () => this.lose(id),
        () => this.shareLinesSoon(),
      );
      // Both maps are filled before the news goes out, so that the client's first check already
      // finds its connection.
      this.connections.set(id, connection);
      this.connectionsByName.set(connection.ufrag, connection);
      const { ufrag, password } = connection;
      const service = { ufrag, password, fingerprint, addresses };
      this.tell({ type: "opened", connection: id, service });
    } catch (error) {
      this.tell({ type: "not-opened", connection: id, reason: String(error) });
    }
  }

  private allowancesOf({ userId }: ClientEnd): AccountAllowances {
    const allowances = this.accounts.get(userId) ?? allowAccount();
    // A Map keeps the order of insertion, and setting an existing key doesn't move it. Deleting
    // first puts the account last: with A, B, C known, A coming again gives B, C, A.
    this.accounts.delete(userId);
    this.accounts.set(userId, allowances);
    // The first key is the account unused for longest. At 1001 entries it goes, and it can't be
    // the one just added, which is last.
    const [longestAgo] = this.accounts.keys();
    if (this.accounts.size > MAX_ACCOUNTS) this.accounts.delete(longestAgo);
    return allowances;
  }

  /**
   * Reached from the connection itself and from the silence check. The first call removes the
   * number, so "lost" is told once at most, and not at all after a "close" command.
   */
  private lose(id: number): void {
    if (!this.connections.has(id)) return;
    this.close(id);
    this.tell({ type: "lost", connection: id });
  }

  private close(id: number): void {
    const connection = this.connections.get(id);
    if (!connection) return;

    connection.close();
    this.connections.delete(id);
    this.connectionsByName.delete(connection.ufrag);
    for (const way of connection.ways) this.connectionsByWay.delete(way);
  }

  private feed({ source: sourceId, isPicture, connection: id, ssrc, rtxSsrc }: Feed): void {
    const connection = this.connections.get(id);
    if (!connection) return;

    const source = this.sourceOf(sourceId, isPicture);
    const known = connection.findUplink(ssrc);
    // Repeating the same feed keeps the uplink and its state. Sources are compared as objects, so
    // one that was removed and made anew under the same number gets a new uplink.
    if (known?.source === source && known.rtxSsrc === rtxSsrc) return;
    if (known) connection.removeUplink(known);
    connection.addUplink(new Uplink(connection, ssrc, rtxSsrc, source));
  }

  private show(showing: Showing): void {
    const { connection: id, ssrc, isPicture, source, smallSource } = showing;
    const connection = this.connections.get(id);
    if (!connection) return;

    // The downlink stays with its SSRC when what it shows changes; only the sources behind it are
    // exchanged.
    let downlink = connection.findDownlink(ssrc);
    if (!downlink) {
      downlink = new Downlink(connection, showing);
      connection.addDownlink(downlink);
    }
    // Source 0 stands for none: 7 and 0 become the source 7 and undefined.
    const [shown, small] = [source, smallSource].map((sourceId) =>
      sourceId === 0 ? undefined : this.sourceOf(sourceId, isPicture),
    );
    downlink.show(shown, small);
  }

  /** Somebody may be shown a source before anything carries it. */
  private sourceOf(id: number, isPicture: boolean): Source {
    // `isPicture` counts only when the source is made; later calls get the existing one whatever
    // they pass.
    let source = this.sources.get(id);
    if (!source) {
      const tellArrived = () => this.tell({ type: "arrived", source: id });
      const tellLimit = (limit: number) => {
        // Infinity means no limit, which the news expresses as 0. A limit of 812.6 is told as 813.
        const kilobits = limit === Infinity ? 0 : Math.round(limit);
        this.tell({ type: "picture-limit", source: id, kilobits });
      };
      source = new Source(id, isPicture, this.neighbours, tellArrived, tellLimit);
      this.sources.set(id, source);
    }
    return source;
  }

  private handleDatagram(datagram: Buffer, way: Way): void {
    // Several protocols share the port, and the first byte tells them apart: up to 3 a check, 20
    // to 63 the handshake, 128 to 191 media or its control packets.
    const [kind] = datagram;
    if (kind <= 3) {
      this.handleCheck(datagram, way);
      return;
    }
    const connection = this.connectionsByWay.get(nameOf(way));
    if (!connection) return;

    if (kind >= 20 && kind <= 63) connection.handleHandshake(datagram);
    if (kind < 128 || kind > 191) return;
    // Both kinds start alike, so the second byte decides. A sender report has 200 there; media of
    // payload type 96 has 96, or 224 with the marker bit, both outside the range.
    const isControl = datagram[1] >= 192 && datagram[1] <= 223;
    if (isControl) connection.handleRtcp(datagram, performance.now());
    else connection.handleRtp(datagram, performance.now());
  }

  /** The first datagrams from somewhere are checks, which name the connection. */
  private findUser(datagram: Buffer, way: Way): string | undefined {
    const known = this.connectionsByWay.get(nameOf(way));
    // A registered address settles it without reading the datagram. From any other address, only a
    // check can name a user.
    if (known || datagram[0] > 3) return known?.client.userId;
    try {
      // When there is no check to read, taking `ufrag` from nothing throws, and the catch turns
      // that into no user.
      const { ufrag } = readConnectionCheck(datagram)!;
      return this.connectionsByName.get(ufrag)?.client.userId;
    } catch {
      return undefined;
    }
  }

  private handleCheck(datagram: Buffer, way: Way): void {
    const check = readConnectionCheck(datagram);
    const connection = check && this.connectionsByName.get(check.ufrag);
    const name = nameOf(way);
    // An address that is still free falls to the connection the check names. If another one holds
    // it, the two differ below and the check is ignored.
    const owner = this.connectionsByWay.get(name) ?? connection;
    if (!connection || owner !== connection || !connection.handleCheck(check, way)) return;

    this.connectionsByWay.set(name, connection);
    // The connection may give up an older address in return. It has to leave this map too, or its
    // datagrams would still be taken for this connection's.
    const forgotten = connection.rememberWay(name);
    if (forgotten) this.connectionsByWay.delete(forgotten);
  }

  private sendFeedback(): void {
    const now = performance.now();
    for (const connection of this.connections.values()) connection.sendFeedback(now);
  }

  /** What can't be done at once waits unseen in the sockets: only the time that is left tells of it beforehand. */
  private tellLoad(): void {
    // One reading ends this span and begins the next, so no time is left out or counted twice.
    // Busy for 300 of 1000 ms gives 0.3.
    const use = performance.eventLoopUtilization();
    this.tell({
      type: "load",
      load: performance.eventLoopUtilization(use, this.lastUse).utilization,
    });
    this.lastUse = use;
  }

  private shareLinesSoon(): void {
    // The first request starts the delay and later ones join it: requests after 0, 5 and 15 ms
    // lead to one sharing at about 20 ms.
    this.shareTimer ??= setTimeout(() => this.shareLines(), SHARE_DELAY_MS);
  }

  private shareLines(): void {
    // A regular sharing also settles a pending request. Without the reset to undefined,
    // `shareLinesSoon` would never start a timer again.
    clearTimeout(this.shareTimer);
    this.shareTimer = undefined;
    const sharings = [...this.connections.values()].map(({ sharing }) => sharing);
    shareLines(sharings, this.sources.values(), performance.now());
  }

  private sendReports(): void {
    const now = performance.now();
    for (const [id, connection] of this.connections) {
      // Losing a connection deletes it from the map being walked, which a Map allows without
      // skipping the others.
      if (connection.isSilentSince(now)) this.lose(id);
      else connection.sendReports(now);
    }
  }

  private tellFigures(): void {
    // Without connections the list is empty but still told, since whoever asked waits for the
    // answer.
    const figures = [...this.connections].map(([id, connection]) => connection.takeFigures(id));
    this.tell({ type: "figures", figures });
  }
}

/**
 * Maps compare objects by identity, so an address and port become one string that is equal for
 * each datagram from the same place.
 */
function nameOf({ address, port }: Way): string {
  return `${address}:${port}`;
}

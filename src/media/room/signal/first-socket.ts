import { CloseCode } from "../../protocol/index.ts";
import { CoreRtcError } from "../../base/errors/core-rtc-error.ts";
import { CoreErrorCode } from "../../base/errors/error-codes.ts";

interface FirstSocketOptions {
  addresses: string[];
  /** In milliseconds. */
  timeout: number;
  signal: AbortSignal;
  /** Called in the very turn in which the socket opens: its first frame may be there already. */
  take: (socket: WebSocket) => void;
}

/** Tries all addresses at once. The first socket that opens is taken and the others are closed; it fails when none opens. */
export async function openFirstSocket(options: FirstSocketOptions): Promise<void> {
  const { addresses, timeout, signal, take } = options;
  const race = new AbortController();
  const handleAbort = () => race.abort();
  signal.addEventListener("abort", handleAbort);

  try {
    await Promise.any(
      addresses.map((address) =>
        openSocket(address, timeout, race.signal, (socket) => {
          take(socket);
          race.abort();
        }),
      ),
    );
  } finally {
    signal.removeEventListener("abort", handleAbort);
  }
}

function openSocket(
  address: string,
  timeout: number,
  signal: AbortSignal,
  handleOpen: (socket: WebSocket) => void,
): Promise<void> {
  return new Promise((resolve, reject) => {
    const socket = new WebSocket(address);
    const settle = () => {
      clearTimeout(timer);
      signal.removeEventListener("abort", giveUp);
      socket.onopen = socket.onerror = socket.onclose = null;
    };
    const giveUp = () => {
      settle();
      // A socket that never opened tells its end once more.
      socket.onerror = () => {};
      socket.close(CloseCode.NORMAL);
      reject(createSetupError("ws connect timeout"));
    };
    const fail = () => {
      settle();
      reject(createSetupError("websocket onerror"));
    };

    const timer = setTimeout(giveUp, timeout);
    signal.addEventListener("abort", giveUp);
    socket.onerror = socket.onclose = fail;
    socket.onopen = () => {
      settle();
      handleOpen(socket);
      resolve();
    };
  });
}

export function createSetupError(message: string, extraCode?: number): CoreRtcError {
  return new CoreRtcError({ code: CoreErrorCode.SIGNAL_CHANNEL_SETUP_FAILED, extraCode, message });
}

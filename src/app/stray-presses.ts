/** So long what has just come to the place of a press takes no other one there. */
const REST_MS = 300;
/**
 * People who think that nothing has happened press again. By then the place must not belong to something that hangs up,
 * leaves, blocks, deletes or mutes, nor may whatever they uncover by such a press take the second one.
 */
const HARMFUL_REST_MS = 1500;
const HARMFUL = ".harmful, .button-danger";

/** Presses that follow each other so soon are one series: only its second can be meant for what was there before. */
const SERIES_PAUSE_MS = 1000;

const SWITCHES = "[aria-expanded], [aria-pressed], [role=switch], [role=checkbox]";
const CONTROLS = "button, a, input, textarea, select, [contenteditable=true]";
const PLACE_PX = 24;
const LOOK_INTERVAL_MS = 50;
const LONGEST_WATCH_MS = 15_000;

/**
 * Keeps presses from what they aren't aimed at: from what has just come to their place, and from a switch that the first of
 * two quick ones has turned. Taps bring the events of a mouse, too. Clicks by keys, programs and assistive technology come
 * without a press, and are meant.
 */
export function ignoreStrayPresses(): void {
  const judge = new PressJudge();
  let isStray = false;
  const forget = (): void => judge.forget();
  const handlePress = (event: MouseEvent): void => {
    // What a menu offers under the pointer is meant.
    if (event.button !== 0) return forget();

    isStray = judge.isStray(event);
    if (isStray) stop(event);
  };
  const handleClick = (event: MouseEvent): void => {
    if (isStray && event.detail > 0) stop(event);
  };
  const capture = true;
  addEventListener("mousedown", handlePress, { capture });
  addEventListener("click", handleClick, { capture });
  // Whoever touches something else has moved on, also when that is no press, such as one that opens a menu by its length.
  addEventListener("pointerdown", (event) => judge.handleTouch(event), { capture });
  // What the user has brought there by scrolling is meant, too.
  addEventListener("wheel", forget, { capture, passive: true });
  addEventListener("pointercancel", forget, { capture });
  ignoreHeldEnter();
}

/** The last press that counted. */
interface Press {
  readonly event: MouseEvent;
  readonly control: Element;
  readonly wasHarmful: boolean;
}

/** Remembers what was pressed, and sees what comes to its place. */
class PressJudge {
  private press?: Press;
  private present?: Element;
  private changedAt?: number;
  private watch?: ReturnType<typeof setInterval>;
  private seriesLength = 0;
  private seriesEnd = 0;

  isStray(event: MouseEvent): boolean {
    const { target, timeStamp } = event;
    this.seriesLength = timeStamp < this.seriesEnd ? this.seriesLength + 1 : 1;
    this.seriesEnd = timeStamp + SERIES_PAUSE_MS;
    const control = findControl(target as Element);
    if (this.press && isSamePlace(event, this.press.event)) {
      if (this.isUnmeant(control, event, this.press)) return true;
    }

    this.forget();
    this.press = { event, control, wasHarmful: isHarmful(control) };
    this.present = control;
    this.watch = setInterval(() => this.look(event), LOOK_INTERVAL_MS);
    return false;
  }

  handleTouch(event: MouseEvent): void {
    if (this.press && !isSamePlace(event, this.press.event)) this.forget();
  }

  forget(): void {
    clearInterval(this.watch);
    this.press = undefined;
    this.changedAt = undefined;
  }

  private isUnmeant(control: Element, { timeStamp, detail }: MouseEvent, press: Press): boolean {
    const sincePress = timeStamp - press.event.timeStamp;
    // Double clicks are as slow as the user has told the system.
    const isSecond = sincePress < (detail === 2 ? SERIES_PAUSE_MS : REST_MS);
    if (control === press.control) return isSecond && control.matches(SWITCHES);

    this.look(press.event);
    // It is a neighbour.
    if (this.changedAt === undefined) return false;

    const sinceChange = timeStamp - this.changedAt;
    if (press.wasHarmful && sincePress < HARMFUL_REST_MS) return true;
    if (isHarmful(control) && sinceChange < HARMFUL_REST_MS) return true;
    return isSecond || (sinceChange < REST_MS && this.seriesLength < 3);
  }

  private look({ clientX, clientY, timeStamp }: MouseEvent): void {
    const now = performance.now();
    if (now - timeStamp > LONGEST_WATCH_MS) return this.forget();

    const target = document.elementFromPoint(clientX, clientY);
    const present = target ? findControl(target) : undefined;
    if (present !== this.present) this.changedAt = now;
    this.present = present;
  }
}

function isSamePlace(event: MouseEvent, before: MouseEvent): boolean {
  const distance = Math.hypot(event.clientX - before.clientX, event.clientY - before.clientY);
  return distance < PLACE_PX;
}

function isHarmful(control: Element): boolean {
  return control.closest(HARMFUL) !== null;
}

/** A label hands its press on to its field. */
function findControl(target: Element): Element {
  return target.closest("label")?.control ?? target.closest(CONTROLS) ?? target;
}

/** Enter that is held down too long presses nothing but what had the focus when it went down, and turns no switch back. */
function ignoreHeldEnter(): void {
  let control: EventTarget | null = null;
  const handleKey = (event: KeyboardEvent): void => {
    if (event.key !== "Enter") return;

    if (!event.repeat) control = event.target;
    else if (event.target !== control || (control as Element).matches(SWITCHES)) stop(event);
  };
  addEventListener("keydown", handleKey, { capture: true });
}

function stop(event: Event): void {
  event.stopImmediatePropagation();
  event.preventDefault();
}

import { delay } from "es-toolkit";
import {
  defineAsyncComponent,
  defineComponent,
  getCurrentInstance,
  h,
  onMounted,
  ref,
  watch,
  type Component,
  type Ref,
  type SetupContext,
} from "vue";

import { showToast } from "../common/toast/show-toast.ts";
import { ToastType } from "./constants.ts";
import { translate } from "./translate.ts";

/** Without a network the part is tried again until it comes. */
const FIRST_RETRY_DELAY_MS = 2_000;
const LONGEST_RETRY_DELAY_MS = 10_000;

const partsOnTheirWay = new Set<Promise<unknown>>();
let isNetworkToastShown = false;

/**
 * A part of a screen whose code is loaded when it is first shown, so that the first chat opens sooner.
 * What takes its place meanwhile is told the same as the part.
 */
export function loadWhenShown<Part extends Component>(
  load: () => Promise<{ readonly default: Part }>,
  loadingComponent?: Component,
): Part {
  const failureCount = ref(0);
  return defineAsyncComponent({
    loader: async () => {
      const part = loadUntilThere(load, () => (failureCount.value += 1));
      partsOnTheirWay.add(part);
      const { default: component } = await part;
      partsOnTheirWay.delete(part);
      return component;
    },
    loadingComponent: waitingPlace(failureCount, loadingComponent),
    delay: 0,
  });
}

export async function loadUntilThere<Part>(
  load: () => Promise<Part>,
  handleFailure: () => void = () => {},
): Promise<Part> {
  for (let pause = FIRST_RETRY_DELAY_MS; ; pause = Math.min(pause * 1.5, LONGEST_RETRY_DELAY_MS)) {
    try {
      return await load();
    } catch (error) {
      console.warn("A part of the screen could not be loaded.", error);
      handleFailure();
      await delay(pause);
    }
  }
}

/** Whoever measures a screen waits for this: a part that is still to come has no size yet. */
export async function partsLoaded(): Promise<void> {
  await Promise.all(partsOnTheirWay);
}

/** Says that the network is missing for as long as somebody looks at the place of a part that can't be loaded. */
function waitingPlace(failureCount: Readonly<Ref<number>>, content?: Component): Component {
  const setUp = (_props: object, { attrs }: SetupContext) => {
    const page = getCurrentInstance()?.proxy;
    const tell = (): void => {
      const place = (page?.$el as Node | undefined)?.parentElement;
      if (failureCount.value > 0 && place?.getClientRects().length) tellMissingNetwork();
    };
    onMounted(tell);
    watch(failureCount, tell);
    return () => content && h(content, attrs);
  };
  return defineComponent(setUp, { inheritAttrs: false });
}

function tellMissingNetwork(): void {
  if (isNetworkToastShown) return;

  isNetworkToastShown = true;
  showToast({
    message: translate("QEPConversation.网络异常，请您检查网络设置"),
    type: ToastType.ERROR,
    onClose: () => (isNetworkToastShown = false),
  });
}

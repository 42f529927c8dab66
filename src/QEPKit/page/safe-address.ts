export interface AddressRules {
  readonly maxLength?: number;
  readonly allowedProtocols?: readonly string[];
  readonly allowCredentials?: boolean;
  readonly allowDataUrl?: boolean;
}

const REFUSED = "about:blank";
const MAX_ADDRESS_LENGTH = 2083;
const MAX_DECODING_PASSES = 5;

/** Fragments that make an address refused. Some harmless addresses fall with them; peers are shown the same. */
export const urlBlockList = {
  PROTOCOLS: [
    ...["javascript:", "vbscript:", "file:", "about:", "ftp:", "ws:", "wss:", "mailto:", "tel:"],
    ...["sms:", "gopher:", "data:", "blob:"],
  ],
  HTML_TAGS: [
    ...["<script", "<img", "<iframe", "<object", "<embed", "<video", "<audio", "<link", "<meta"],
    ...["<style", "<form", "<input", "<svg", "<xml", "<xmp", "<xsl", "<base"],
  ],
  EVENT_HANDLERS: [
    ...["onclick", "onload", "onerror", "onmouseover", "onmouseout", "onfocus", "onblur"],
    ...["onsubmit", "onreset", "onselect", "onchange", "onkeyup", "onkeydown", "onkeypress"],
    ...["ondblclick", "oncontextmenu", "ondrag", "ondrop", "onmouseenter", "onmouseleave"],
    ...["onanimation", "onafterprint", "onbeforeprint", "onbeforeunload", "onhashchange"],
    ...["onmessage", "onoffline", "ononline", "onpagehide", "onpageshow", "onpopstate"],
    ...["onresize", "onstorage", "onunload"],
  ],
  JS_FUNCTIONS: [
    ...["eval(", "setTimeout(", "setInterval(", "Function(", "constructor", "__proto__"],
    ...["window.", "document.", "location.", "alert(", "confirm(", "prompt(", "fetch("],
    ...["XMLHttpRequest", "prototype"],
  ],
  CSS_PATTERNS: ["expression(", "url(", "@import", "behavior:", "-moz-binding"],
  ENCODING_SEQUENCES: [
    ...["&#", "\\", "fromCharCode", "String.fromCharCode", "unescape(", "escape("],
    ...["encodeURI(", "decodeURI(", "atob(", "btoa("],
  ],
  SPECIAL_MARKERS: ["<!--", "-->", "*/>", "]]>", "<!ENTITY", "<!DOCTYPE"],
  DATA_MARKERS: ["base64,", "0x", "%0", "U+", "\\u", "\\x"],
  OTHER_PATTERNS: ["null", "undefined", "NaN", "true", "false", "instanceof"],
} as const;

const blockedFragments: readonly string[] = Object.values(urlBlockList).flat();

/** Answers the cleaned address when it is safe to open, else "about:blank". */
export function sanitizeUrl(text: unknown, rules: AddressRules = {}): string {
  const {
    maxLength = MAX_ADDRESS_LENGTH,
    allowedProtocols = ["http:", "https:", "mailto:"],
    allowCredentials = false,
    allowDataUrl = false,
  } = rules;
  if (typeof text !== "string" || !text || text.length > maxLength) return REFUSED;

  const address = cleanAddress(text);
  if (decodedForms(address).some(hasBlockedFragment)) return REFUSED;

  const parts = splitAddress(address);
  if (!parts || !allowedProtocols.includes(parts.protocol)) return REFUSED;
  if (parts.hasCredentials && !allowCredentials) return REFUSED;
  if (parts.protocol === "data:" && !allowDataUrl) return REFUSED;
  if (!/^[A-Za-z0-9_.-]+(?::\d+)?$/.test(parts.host)) return REFUSED;
  if (!/^[A-Za-z0-9_\-./=?#&%+@,:()[\]]*$/.test(parts.remainder)) return REFUSED;
  return address;
}

function cleanAddress(text: string): string {
  return text
    .replace(/[\u0000-\u001F\u007F-\u009F\u2000-\u200D\uFEFF]/g, "")
    .normalize("NFKC")
    .replace(/\s+/g, " ")
    .trim();
}

/** An address may hide a fragment behind several layers of percent escapes. */
function decodedForms(address: string): string[] {
  const forms: string[] = [];
  let current = address;
  for (let pass = 0; pass < MAX_DECODING_PASSES; pass++) {
    try {
      current = decodeURIComponent(current);
    } catch {
      break;
    }
    if (forms.includes(current)) break;
    forms.push(current);
  }
  return forms;
}

function hasBlockedFragment(form: string): boolean {
  const lowered = form.toLowerCase();
  return blockedFragments.some((fragment) => lowered.includes(fragment));
}

interface AddressParts {
  readonly protocol: string;
  readonly host: string;
  readonly hasCredentials: boolean;
  /** Path, query and fragment together. */
  readonly remainder: string;
}

function splitAddress(address: string): AddressParts | undefined {
  const match = /^(?:([^:/?#]+):)?(?:\/\/([^/?#]*))?([^]*)$/.exec(address);
  if (!match) return undefined;

  const [, scheme = "", authority = "", remainder] = match;
  const pieces = authority.split("@");
  const host = pieces.at(-1) ?? "";
  const hasCredentials = pieces.length > 1 && pieces[0].split(":").some(Boolean);
  return { protocol: `${scheme.toLowerCase()}:`, host, hasCredentials, remainder };
}

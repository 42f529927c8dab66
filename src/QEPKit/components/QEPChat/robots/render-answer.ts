/*
 * Turns Markdown into HTML in two steps: Marked writes the markup, with own renderers for code,
 * pictures and links, and DOMPurify then filters the whole result, including HTML that stood in
 * the text itself. Two hooks on the sanitizer restrict class names and set the attributes of
 * links. What the sanitizer removed also tells the caller whether pictures were left out.
 */
import createSanitizer from "dompurify";
import { escape } from "es-toolkit";
import highlighter from "highlight.js/lib/common";
import { Marked } from "marked";

/** What this file and the highlighter write. Any other name could borrow the look of the app's own layers. */
const OWN_CLASS =
  /^(message-marked_[\w-]+|message-image|language-[\w+#-]+|hljs[\w-]*|[a-z]+_{1,2})$/;

/** Through these the browser loads pictures by itself. */
const PICTURE_ATTRIBUTES = ["src", "srcset", "poster", "background"];

/**
 * A separate instance keeps the hooks away from other users of DOMPurify on the same window.
 */
const sanitizer = createSanitizer(window);
sanitizer.addHook("uponSanitizeAttribute", (_element, attribute) => {
  if (attribute.attrName !== "class") return;
  // Names are judged one by one: "hljs-title function_ modal" becomes "hljs-title function_".
  const names = attribute.attrValue.split(/\s+/).filter((name) => OWN_CLASS.test(name));
  attribute.attrValue = names.join(" ");
});
// Runs after the attributes were filtered, so these values replace whatever a link in the text
// brought along.
sanitizer.addHook("afterSanitizeAttributes", (element) => {
  if (element.tagName !== "A") return;
  element.setAttribute("target", "_blank");
  element.setAttribute("rel", "noopener noreferrer");
});

const markdown = new Marked({
  renderer: {
    code({ text, lang = "" }) {
      const language = escape(lang);
      // A known language is the one candidate for highlighting. With an unknown or missing name
      // the highlighter guesses among its languages, while the header still shows the name as
      // written.
      const known = highlighter.getLanguage(lang) ? [lang] : undefined;
      const { value } = highlighter.highlightAuto(text, known);
      return (
        `<pre class="hljs message-marked_code-container"><div class="message-marked_code-header">` +
        `<span class="message-marked_language-txt">${language}</span>` +
        `<button type="button" class="message-marked_copy-btn">copy</button></div>` +
        `<code class="hljs message-marked_code-content language-${language}">${value}</code></pre>`
      );
    },
    image({ href, title, text }) {
      const name = title ? ` title="${escape(title)}"` : "";
      return `<img class="message-marked_image message-image" src="${escape(href)}" alt="${escape(text)}"${name}>`;
    },
    link({ href, title, tokens }) {
      const name = title ? ` title="${escape(title)}"` : "";
      // The label is parsed again so that bold text or code inside a link keeps its form. This
      // needs the renderer's own "this", so the method cannot become an arrow function.
      return `<a class="message-marked_link" href="${escape(href)}"${name}>${this.parser.parseInline(tokens)}</a>`;
    },
  },
});

/** Turns Markdown into markup that runs nothing and asks for nothing. Anybody can send it. */
export function renderAnswer(
  text: string,
  hasPictures: boolean,
): { readonly markup: string; readonly lacksPictures: boolean } {
  const markup = sanitizer.sanitize(markdown.parse(text, { async: false }), {
    USE_PROFILES: { html: true },
    ADD_ATTR: ["target"],
    ALLOW_DATA_ATTR: false,
    FORBID_TAGS: ["style", "form", "input", "textarea", "select", "iframe", "dialog"],
    FORBID_ATTR: [
      ...["style", "action", "formaction", "id", "popover"],
      ...(hasPictures ? [] : PICTURE_ATTRIBUTES),
    ],
  });
  // DOMPurify starts this list afresh with each call, so it must be read before the next text is
  // sanitized. Entries for removed elements carry no attribute, hence the check with "in".
  const lacksPictures =
    !hasPictures &&
    sanitizer.removed.some(
      (removed) =>
        "attribute" in removed && PICTURE_ATTRIBUTES.includes(removed.attribute?.name ?? ""),
    );
  return { markup, lacksPictures };
}

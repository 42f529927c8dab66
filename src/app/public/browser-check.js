/** Runs before the app, also in old browsers. In too old a one lists would stay empty, and nobody would know why. */
if (!("toSorted" in Array.prototype) || !isLookingBehind()) {
  location.replace("pages/old-browser.html");
}

/** Of its first files nobody but the page itself can be asked again for those that the line has lost. */
document.querySelector("script[type=module]").addEventListener("error", loadAgain);
addEventListener("load", () => {
  const styles = [...document.querySelectorAll("head > link[rel=stylesheet]")];
  if (styles.some(({ sheet }) => !sheet)) loadAgain();
});

/** Safari was the last to learn this, with version 16.4. */
function isLookingBehind() {
  try {
    return new RegExp("(?<=a)b").test("ab");
  } catch {
    return false;
  }
}

/** Without a line the browser would show a page of its own in place of this one. */
function loadAgain() {
  const tryLater = () => setTimeout(loadAgain, 1000);
  fetch(location.pathname, { method: "HEAD", cache: "no-store" }).then(
    () => location.reload(),
    tryLater,
  );
}

/** Runs before the app, also in old browsers. In too old a one lists would stay empty, and nobody would know why. */
if (!("toSorted" in Array.prototype) || !isLookingBehind()) {
  location.replace("pages/old-browser.html");
}

/** Safari was the last to learn this, with version 16.4. */
function isLookingBehind() {
  try {
    return new RegExp("(?<=a)b").test("ab");
  } catch {
    return false;
  }
}

/*
 * Unmounts components after each test and, when a file's tests are over, puts back the address and
 * empties storage and document.
 */
import { disableAutoUnmount, enableAutoUnmount } from "@vue/test-utils";
import { afterAll, afterEach } from "vitest";

const address = location.href;
enableAutoUnmount(afterEach);

// Restore an empty page for the next test file.
afterAll(() => {
  // Without this, enabling it again on the same library instance would throw.
  disableAutoUnmount();
  (window as unknown as { happyDOM: { setURL(url: string): void } }).happyDOM.setURL(address);
  localStorage.clear();
  sessionStorage.clear();
  document.body.replaceChildren();
  for (const element of [document.documentElement, document.body])
    for (const name of element.getAttributeNames()) element.removeAttribute(name);
});

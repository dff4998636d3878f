/** A small window that stays over all others. */

interface PictureWindows {
  requestWindow: (size: { width: number; height: number }) => Promise<Window>;
}

/**
 * Undefined where the browser lacks the interface. Check `pictureInPictureSupported` before
 * opening, because the opener does not check again.
 */
const windows = () => (globalThis as { documentPictureInPicture?: PictureWindows }).documentPictureInPicture;
export const pictureInPictureSupported = (): boolean => Boolean(windows());

/**
 * Browsers grant the window only right after a user's action. It starts as an empty document, so
 * the styles are copied into it once; sheets added to the main page later do not follow.
 */
export async function openPictureInPictureWindow({
  width,
  height,
  title = "",
}: {
  width: number;
  height: number;
  title?: string;
}): Promise<Window> {
  const opened = await windows()!.requestWindow({ width, height });
  const page = opened.document;
  for (const sheet of document.styleSheets) {
    try {
      page.head.append(
        Object.assign(page.createElement("style"), {
          textContent: [...sheet.cssRules].map((rule) => rule.cssText).join("\n"),
        }),
      );
    } catch {
      // The rules of other sites cannot be read, their address can.
      if (sheet.href)
        page.head.append(Object.assign(page.createElement("link"), { rel: "stylesheet", href: sheet.href }));
    }
  }
  // Rules that depend on a class or attribute of the root element or the body match only if the
  // new page carries them too.
  for (const { name, value } of document.documentElement.attributes) page.documentElement.setAttribute(name, value);
  page.body.className = document.body.className;
  page.body.style.margin = "0";
  page.title = title;
  return opened;
}

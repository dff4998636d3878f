// Keeps what happens on a page as a short video, with a pointer and a caption in it.
import { readFile } from "node:fs/promises";
import { createRequire } from "node:module";
import type { BrowserContext, Locator, Page } from "playwright-core";
import type * as Mediabunny from "mediabunny";

/** Small enough to be read beside somebody's work. */
export const size = { width: 880, height: 496 };
/**
 * Device pixels for each CSS pixel: the video measures 1100 by 620 for a page of 880 by 496.
 */
export const SCALE = 1.25;

/** How a scene acts: slowly enough to follow. */
export interface Stage {
  page: Page;
  /** Tells what comes next. */
  say(text: string): Promise<void>;
  /**
   * Moves the mouse there visibly, then presses and releases it.
   */
  click(target: Locator, button?: "left" | "right"): Promise<void>;
  /**
   * Types into whatever has the focus, so a scene must put the focus there first.
   */
  type(text: string): Promise<void>;
  press(key: string): Promise<void>;
  pause(seconds?: number): Promise<void>;
}

/** For every page of a recording: a screencast shows no pointer of its own. */
export function decorate(): void {
  // This runs before the page has any content, so it waits for the document. The function is sent
  // to the browser as text and can use nothing from outside its own body.
  addEventListener("DOMContentLoaded", () => {
    // With pointer-events off, clicks pass through pointer and caption to what lies below them.
    const common = "position:fixed;z-index:99999;pointer-events:none;";
    const pointer = document.createElement("div");
    // Starts outside the view and appears with the first mouse move. The negative margin puts the
    // arrow's tip, not its corner, on the mouse position.
    pointer.style.cssText = `${common}left:-50px;width:22px;height:22px;margin:-3px 0 0 -5px;transition:transform 0.15s`;
    pointer.innerHTML =
      '<svg viewBox="0 0 24 24"><path d="M5 2l14 12-6.5.8L16 22l-3 1.3-3.4-7.2L5 20z" fill="#111" stroke="#fff" stroke-width="1.5"/></svg>';
    const caption = document.createElement("div");
    caption.id = "caption";
    caption.style.cssText = `${common}left:50%;bottom:14px;width:max-content;max-width:80%;padding:8px 16px;border-radius:18px;background:#111d;color:#fff;font:500 15px system-ui;transform:translateX(-50%)`;
    caption.hidden = true;
    // Attached beside the body, so a page that replaces the body's content does not remove them.
    document.documentElement.append(pointer, caption);
    // Listening in the capture phase sees the event before a handler further down can stop it.
    addEventListener(
      "mousemove",
      ({ clientX, clientY }) => Object.assign(pointer.style, { left: `${clientX}px`, top: `${clientY}px` }),
      true,
    );
    addEventListener("mousedown", () => (pointer.style.transform = "scale(0.8)"), true);
    addEventListener("mouseup", () => (pointer.style.transform = ""), true);
  });
}

export function makeStage(page: Page): Stage {
  const pause = (seconds = 0.6) => page.waitForTimeout(seconds * 1000);
  return {
    page,
    pause,
    async say(text) {
      // Each page load makes a fresh, hidden caption, so a text is gone after navigation until the
      // next call. The words are set as text and not read as HTML.
      await page
        .locator("#caption")
        .evaluate((caption, words) => Object.assign(caption, { textContent: words, hidden: false }), text);
      await pause(1.5);
    },
    async click(target, button = "left") {
      await target.scrollIntoViewIfNeeded();
      // The box is null for an element that is not visible, and the call then fails here.
      const { x, y, width, height } = (await target.boundingBox())!;
      // Aims at the middle, but at most 60 pixels from the left: 40 for a width of 80, 60 for a
      // width of 400. This keeps the pointer near the label of a wide field. The 20 steps make it
      // glide, not jump.
      await page.mouse.move(x + Math.min(width / 2, 60), y + height / 2, { steps: 20 });
      await pause(0.3);
      await page.mouse.down({ button });
      await page.mouse.up({ button });
      await pause();
    },
    async type(text) {
      await page.keyboard.type(text, { delay: 80 });
      await pause();
    },
    async press(key) {
      await page.keyboard.press(key);
      await pause();
    },
  };
}

interface Frame {
  /** JPEG in base64 */
  data: string;
  /** Seconds */
  time: number;
}

/** Starts to record; the function it returns ends that and gives the video. */
export async function record(page: Page): Promise<() => Promise<Buffer>> {
  const context = page.context();
  const devtools = await context.newCDPSession(page);
  const frames: Frame[] = [];
  devtools.on("Page.screencastFrame", ({ data, metadata, sessionId }) => {
    // Two frames may carry the same moment.
    frames.push({ data, time: Math.max(metadata.timestamp!, (frames.at(-1)?.time ?? 0) + 0.001) });
    // The browser holds back further frames until earlier ones are acknowledged. A failure is
    // ignored, since a late frame may arrive while the page is closing.
    devtools.send("Page.screencastFrameAck", { sessionId }).catch(() => undefined);
  });
  await devtools.send("Page.startScreencast", { format: "jpeg", quality: 85 });
  return async () => {
    // Stops the frames before encoding, because encode opens another page and works on a list that
    // should no longer grow.
    await devtools.send("Page.stopScreencast");
    return encode(context, frames, new URL(page.url()).origin);
  };
}

/** The browser has the encoder, in pages of a safe origin. */
async function encode(context: BrowserContext, frames: Frame[], origin: string): Promise<Buffer> {
  const page = await context.newPage();
  await page.goto(`${origin}/api/health`);
  // Finds the installed package through its main file and swaps the file name for the bundle in
  // the same folder that runs as a plain script.
  const library = createRequire(import.meta.url)
    .resolve("mediabunny")
    .replace(/[\w.]+$/, "mediabunny.min.cjs");
  await page.addScriptTag({ content: await readFile(library, "utf8") });
  // Times count from the first frame, and each frame lasts until the next; the last one stays for
  // 2 seconds. Frames at 10, 10.5 and 12 start at 0, 0.5 and 2 and last 0.5, 1.5 and 2.
  const pictures = frames.map(({ data, time }, index) => ({
    data,
    time: time - frames[0].time,
    duration: (frames[index + 1]?.time ?? time + 2) - time,
  }));
  const video = await page.evaluate(
    async ({ pictures, width, height }) => {
      const { Output, WebMOutputFormat, BufferTarget, CanvasSource } = (
        globalThis as unknown as { Mediabunny: typeof Mediabunny }
      ).Mediabunny;
      const canvas = Object.assign(document.createElement("canvas"), { width, height });
      const target = new BufferTarget();
      const output = new Output({ format: new WebMOutputFormat(), target });
      const source = new CanvasSource(canvas, { codec: "vp9", bitrate: 200_000, keyFrameInterval: 10 });
      output.addVideoTrack(source);
      await output.start();
      for (const { data, time, duration } of pictures) {
        const picture = await createImageBitmap(await (await fetch(`data:image/jpeg;base64,${data}`)).blob());
        canvas.getContext("2d")!.drawImage(picture, 0, 0, width, height);
        // Waiting for each frame lets the encoder keep pace and keeps the canvas unchanged until
        // the picture is taken.
        await source.add(time, duration);
      }
      await output.finalize();
      const bytes = new Uint8Array(target.buffer!);
      let text = "";
      // The bytes leave the page as base64 text, as evaluate returns only serialisable values.
      // They are converted in pieces because too many arguments in one call would overflow: 70,000
      // bytes take three rounds.
      for (let at = 0; at < bytes.length; at += 32_768) text += String.fromCharCode(...bytes.subarray(at, at + 32_768));
      return btoa(text);
    },
    { pictures, width: size.width * SCALE, height: size.height * SCALE },
  );
  return Buffer.from(video, "base64");
}

/** Pictures that grow under the pointer. */
import { nextTick, ref, type Ref } from "vue";

const MIN_ZOOM = 1;
const MAX_ZOOM = 6;
export const ZOOM_STEP = 0.5;

export interface Point {
  x: number;
  y: number;
}

/**
 * Levels stay between 1 and 6: 6.5 becomes 6, and 0.5 becomes 1.
 */
const clamp = (level: number) => Math.min(MAX_ZOOM, Math.max(MIN_ZOOM, level));

export function useZoom(image: Ref<HTMLElement | null | undefined>, frame: Ref<HTMLElement | null | undefined>) {
  const zoom = ref(MIN_ZOOM);

  /** Zooms an image around the pointer. */
  async function zoomImageAt(level: number, pointer?: Point) {
    const [picture, container] = [image.value, frame.value];
    // Before both elements are mounted there is nothing to scroll, but the level is still taken
    // over.
    if (!picture || !container) return void (zoom.value = clamp(level));
    const view = container.getBoundingClientRect();
    const anchor = pointer ?? { x: view.left + view.width / 2, y: view.top + view.height / 2 };
    const before = picture.getBoundingClientRect();
    // The anchor as a share of the picture: with its left edge at 100 and a width of 400, a
    // pointer at 300 gives 0.5.
    const share = { x: (anchor.x - before.left) / before.width, y: (anchor.y - before.top) / before.height };
    zoom.value = clamp(level);
    // Vue changes the page later than the ref; measured before this, the picture would still have
    // its old size.
    await nextTick();
    const after = picture.getBoundingClientRect();
    // Scrolls by the distance the anchored spot has moved: with the left edge still at 100 and the
    // width now 800, share 0.5 lies at 500, so 200 brings it back under a pointer at 300.
    container.scrollBy(after.left + share.x * after.width - anchor.x, after.top + share.y * after.height - anchor.y);
  }

  /** Zooms a page that fills its frame, such as a document, around the pointer. */
  async function zoomPreviewAt(level: number, pointer?: Point) {
    const container = frame.value;
    if (!container) return void (zoom.value = clamp(level));
    const view = container.getBoundingClientRect();
    const anchor = pointer
      ? { x: pointer.x - view.left, y: pointer.y - view.top }
      : { x: view.width / 2, y: view.height / 2 };
    // Measured on the scrolled content, not on an element: scrolled to 100 with the anchor at 200,
    // in 600 of width, the share is 0.5. Once the width is 1200, the new position is 600 - 200 =
    // 400.
    const share = {
      x: (container.scrollLeft + anchor.x) / container.scrollWidth,
      y: (container.scrollTop + anchor.y) / container.scrollHeight,
    };
    zoom.value = clamp(level);
    await nextTick();
    container.scrollTo(share.x * container.scrollWidth - anchor.x, share.y * container.scrollHeight - anchor.y);
  }

  return { zoom, zoomImageAt, zoomPreviewAt };
}

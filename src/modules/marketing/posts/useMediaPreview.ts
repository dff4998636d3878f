/*
 * Shows a floating preview of a post's media next to the element marked for it, on hover after a
 * short delay or pinned by a click. Document-wide listeners find the marker, show looks the post
 * up by the marker's data-id and works out the position, and close resets everything. Two timers
 * delay opening and closing, and both must be cleared whenever the state changes, or an old one
 * would act on a newer preview. The listeners live as long as the component.
 */
import { onBeforeUnmount, onMounted, ref, shallowRef } from "vue";
import type { SocialPostJson } from "#schema/socialpost/socialpost_pb.js";

const MARKER = '[data-action="post-preview"]';

interface Preview {
  post: SocialPostJson;
  top: number;
  left: number;
}

/** The media of a post, floating beside whatever is marked for it; a click keeps it open. */
export function useMediaPreview(find: (id: string) => SocialPostJson | undefined) {
  const mediaPreview = shallowRef<Preview | null>(null);
  const mediaPreviewFixo = ref(false);
  const mediaPreviewSobreCard = ref(false);
  // The marker now shown; hovering it again does not open the preview anew.
  let anchor: Element | null = null;
  let opening: ReturnType<typeof setTimeout> | undefined;
  let closing: ReturnType<typeof setTimeout> | undefined;

  // Returns false, and leaves an open preview alone, when the post is unknown or has no media.
  function show(marker: Element, pinned = false): boolean {
    const post = find(marker.getAttribute("data-id") ?? "");
    if (!post?.medias?.length) return false;
    clearTimeout(opening);
    clearTimeout(closing);
    const { bottom, left } = marker.getBoundingClientRect();
    // With too little room below, the card moves up: a marker ending at 700 in a window 800 high
    // gives 930 > 800, so top is 450.
    const isLow = bottom + 230 > innerHeight;
    // Both positions keep 8 pixels from the edge. In a window 1000 wide a marker at 900 gets left
    // 690.
    mediaPreview.value = {
      post,
      top: isLow ? Math.max(8, bottom - 250) : bottom + 4,
      left: Math.max(8, Math.min(left, innerWidth - 310)),
    };
    mediaPreviewFixo.value = pinned;
    anchor = marker;
    return true;
  }

  function close() {
    clearTimeout(opening);
    clearTimeout(closing);
    mediaPreview.value = null;
    mediaPreviewFixo.value = false;
    // An element that disappears under the pointer fires no `mouseleave`.
    mediaPreviewSobreCard.value = false;
    anchor = null;
  }
  // A pinned preview outlives the pointer's leaving.
  function leaveCard() {
    mediaPreviewSobreCard.value = false;
    if (!mediaPreviewFixo.value) close();
  }

  const markerOf = (target: EventTarget | null) => (target instanceof Element ? target.closest(MARKER) : null);

  function onOver({ target }: Event) {
    const marker = markerOf(target);
    if (!marker || marker === anchor || mediaPreviewFixo.value) return;
    clearTimeout(opening);
    // Leaving the marker within 250 ms cancels this in onOut, so a passing pointer opens nothing.
    opening = setTimeout(() => show(marker), 250);
  }
  function onOut(event: MouseEvent) {
    const marker = markerOf(event.target);
    // Moving between children of the same marker also fires pointerout, but is no leaving.
    if (
      !marker ||
      mediaPreviewFixo.value ||
      (event.relatedTarget instanceof Node && marker.contains(event.relatedTarget))
    )
      return;
    clearTimeout(opening);
    clearTimeout(closing);
    // The 150 ms let the pointer cross from the marker to the card. Whoever draws the card has to
    // set mediaPreviewSobreCard, which is checked only when the time is up.
    if (mediaPreview.value)
      closing = setTimeout(() => !mediaPreviewSobreCard.value && !mediaPreviewFixo.value && close(), 150);
  }
  function onClick(event: Event) {
    // Only an img or i that is itself the marker can be pinned; other markers react to hovering
    // alone.
    const marker =
      event.target instanceof Element && event.target.matches(`img${MARKER}, i${MARKER}`) ? event.target : null;
    // A click that pins goes no further, so it does not also trigger what lies around the marker.
    if (marker && show(marker, true)) {
      event.preventDefault();
      event.stopPropagation();
    } else if (mediaPreview.value && !(event.target instanceof Element && event.target.closest(".sp__media-preview")))
      close();
  }
  // Escape is held back only while a preview is open, so one press does not close something else
  // too.
  const onKey = (event: KeyboardEvent) =>
    void (event.key === "Escape" && mediaPreview.value && (event.stopPropagation(), close()));

  onMounted(() => {
    document.addEventListener("pointerover", onOver);
    document.addEventListener("pointerout", onOut);
    document.addEventListener("click", onClick, true);
    document.addEventListener("keydown", onKey, true);
    // Scroll events do not bubble, so capture is needed to hear inner scroll areas. The position
    // is worked out once, and scrolling would part the card from its marker.
    document.addEventListener("scroll", close, true);
  });
  // A capturing listener is removed only when the same capture flag is given. The close at the end
  // stops timers that would fire after unmounting.
  onBeforeUnmount(() => {
    document.removeEventListener("pointerover", onOver);
    document.removeEventListener("pointerout", onOut);
    document.removeEventListener("click", onClick, true);
    document.removeEventListener("keydown", onKey, true);
    document.removeEventListener("scroll", close, true);
    close();
  });
  return { mediaPreview, mediaPreviewFixo, mediaPreviewSobreCard, close, leaveCard };
}

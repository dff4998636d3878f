/*
 * Keeps two flags in step with the scroll position of whichever element the ref holds. A scroll
 * listener and a resize observer feed them, and both are released before another element is
 * attached and when the owning scope ends.
 */
import { onScopeDispose, type Ref, ref, watch } from "vue";

/** Whether a strip that scrolls sideways hides something, and how to get there. */
export function useSetasDaFaixa(strip: Ref<HTMLElement | null | undefined>) {
  const podeVoltar = ref(false);
  const podeAvancar = ref(false);
  let detach: (() => void) | undefined;

  function update(element: HTMLElement) {
    podeVoltar.value = element.scrollLeft > 1;
    // One pixel of slack absorbs fractional positions: scrolled to 599.5 with widths 400 and 1000,
    // 999.5 is not below 999, so the end counts as reached.
    podeAvancar.value = element.scrollLeft + element.clientWidth < element.scrollWidth - 1;
  }

  function attach(element: HTMLElement) {
    const look = () => update(element);
    const size = new ResizeObserver(look);
    element.addEventListener("scroll", look, { passive: true });
    size.observe(element);
    look();
    return () => {
      element.removeEventListener("scroll", look);
      size.disconnect();
    };
  }

  watch(
    strip,
    (element) => {
      detach?.();
      detach = element ? attach(element) : undefined;
    },
    { flush: "post", immediate: true },
  );
  onScopeDispose(() => detach?.());

  // A direction of 1 or -1 moves a 400-pixel strip by 280, leaving part of the old view visible.
  const rola = (direction: number) =>
    strip.value?.scrollBy({ left: direction * strip.value.clientWidth * 0.7, behavior: "smooth" });
  return { podeVoltar, podeAvancar, rola };
}

import { onBeforeUnmount, onMounted, type Ref, ref } from "vue";

/** Width of an element; that of the window until the first layout. Reading it earlier would force the browser to lay out the page twice. */
export function useWidth(element: Readonly<Ref<HTMLElement | null>>): Readonly<Ref<number>> {
  const width = ref(globalThis.innerWidth);
  const measure = () => (width.value = element.value?.offsetWidth || width.value);
  const observer = globalThis.ResizeObserver && new ResizeObserver(measure);
  onMounted(() => element.value && observer?.observe(element.value));
  onBeforeUnmount(() => observer?.disconnect());
  return width;
}

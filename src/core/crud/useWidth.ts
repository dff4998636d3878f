import { onBeforeUnmount, onMounted, type Ref, ref } from "vue";

/** The width of an element that is in sight; before it is drawn, that of the window. */
export function useWidth(element: Readonly<Ref<HTMLElement | null>>): Readonly<Ref<number>> {
  const width = ref(globalThis.innerWidth);
  const measure = () => (width.value = element.value?.offsetWidth || width.value);
  const observer = globalThis.ResizeObserver && new ResizeObserver(measure);
  onMounted(() => {
    measure();
    if (element.value) observer?.observe(element.value);
  });
  onBeforeUnmount(() => observer?.disconnect());
  return width;
}

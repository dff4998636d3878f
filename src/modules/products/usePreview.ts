import { onBeforeUnmount, onMounted, ref, shallowRef, type Ref } from "vue";
import type { ProdutoJson } from "#schema/produto/produto_pb.js";
import { dadosDetalheProduto, posicaoPreview, type ProductPreview } from "./preview";

const CLOSE_DELAY = 120;
const OPEN_DELAY = 350;

interface Screen {
  root: Ref<HTMLElement | null>;
  /** True while the list of this page is in front. */
  isListShown: () => boolean;
  selected: () => ProdutoJson[];
  find: (id: string) => ProdutoJson | undefined;
}

export interface PreviewCard {
  data: ProductPreview;
  place: ReturnType<typeof posicaoPreview>;
}

const anchorOf = (target: EventTarget | null) =>
  (target as Element | null)?.closest?.<HTMLElement>('[data-action="produto-preview"]') ?? null;
const isTyping = (element: Element) => Boolean(element.closest("input, textarea, select, [contenteditable='true']"));
/** Elements that react to the space bar themselves. */
const isPressed = (element: Element) =>
  Boolean(element.closest("button, a, [role='button'], [role='menuitem'], summary"));

/** The card of a product in the list: it follows the pointer over the photos, and Space pins it for the selected row. */
export function usePreview({ root, isListShown, selected, find }: Screen) {
  const preview = shallowRef<PreviewCard>();
  const previewFixo = ref(false);
  const isExpanded = ref(false);
  const card = ref<HTMLElement | null>(null);
  let previewAnchor: HTMLElement | null = null;
  let previewSobreCard = false;
  let previewTimer: ReturnType<typeof setTimeout> | undefined;

  function close() {
    clearTimeout(previewTimer);
    preview.value = undefined;
    previewAnchor = null;
    previewFixo.value = isExpanded.value = previewSobreCard = false;
  }

  function place() {
    if (!preview.value) return;
    const { data } = preview.value;
    const element = previewAnchor?.isConnected
      ? (previewAnchor.querySelector(".produto-thumb") ?? previewAnchor)
      : undefined;
    const window = { width: innerWidth, height: innerHeight };
    const at = {
      photos: data.fotos.length,
      expanded: isExpanded.value,
      parts: data.composicao.length,
      anchor: element?.getBoundingClientRect(),
      window,
    };
    preview.value = { data, place: posicaoPreview(at) };
  }

  function open(product: ProdutoJson | undefined, at: HTMLElement | null, { pinned = false, expanded = false } = {}) {
    if (!product) return;
    clearTimeout(previewTimer);
    previewAnchor = at;
    previewFixo.value = pinned;
    isExpanded.value = expanded;
    preview.value = { data: dadosDetalheProduto(product), place: { left: 0, top: 0, width: 0, height: 0 } };
    place();
  }

  const onPointerOver = ({ target, pointerType }: PointerEvent) => {
    const next = anchorOf(target);
    if (!next || next === previewAnchor || previewFixo.value || pointerType === "touch") return;
    clearTimeout(previewTimer);
    previewTimer = setTimeout(() => open(find(next.dataset.id ?? ""), next), preview.value ? 0 : OPEN_DELAY);
  };

  function onPreviewPointerOut({ target, relatedTarget }: PointerEvent) {
    const left = anchorOf(target);
    if (!left || left.contains(relatedTarget as Node | null)) return;
    if (!preview.value) return clearTimeout(previewTimer);
    if (left !== previewAnchor || previewFixo.value) return;
    clearTimeout(previewTimer);
    previewTimer = setTimeout(() => !previewSobreCard && !previewFixo.value && close(), CLOSE_DELAY);
  }

  function onCard(isOver: boolean) {
    previewSobreCard = isOver;
    if (!isOver && !previewFixo.value)
      previewTimer = setTimeout(() => !previewSobreCard && !previewFixo.value && close(), CLOSE_DELAY);
  }

  function onPreviewHotkey(event: KeyboardEvent) {
    if (event.key === "Escape" && preview.value) {
      event.preventDefault();
      return close();
    }
    if (event.key !== " " || event.ctrlKey || event.altKey || event.metaKey || !isListShown()) return;
    const target = event.target as Element;
    const isOurs = target === document.body || root.value?.contains(target);
    const [product] = selected();
    if (!isOurs || isTyping(target) || isPressed(target) || !product) return;
    event.preventDefault();
    const row =
      root.value?.querySelector<HTMLElement>(`[data-action="produto-preview"][data-id="${CSS.escape(product.id!)}"]`) ??
      null;
    open(product, row, { pinned: true, expanded: !row });
  }

  const onMouseDown = ({ target }: MouseEvent) => {
    if (preview.value && !card.value?.contains(target as Node)) close();
  };
  const onScroll = ({ target }: Event) => {
    if (!card.value?.contains(target as Node) && preview.value && !previewFixo.value) close();
  };

  const listeners: [() => EventTarget | null, string, (event: never) => void, boolean?][] = [
    [() => root.value, "pointerover", onPointerOver],
    [() => root.value, "pointerout", onPreviewPointerOut],
    [() => root.value, "scroll", onScroll, true],
    [() => document, "keydown", onPreviewHotkey],
    [() => document, "mousedown", onMouseDown],
  ];
  onMounted(() =>
    listeners.forEach(([target, type, run, capture]) =>
      target()?.addEventListener(type, run as EventListener, capture),
    ),
  );
  onBeforeUnmount(() => {
    listeners.forEach(([target, type, run, capture]) =>
      target()?.removeEventListener(type, run as EventListener, capture),
    );
    close();
  });

  const expand = () => {
    isExpanded.value = previewFixo.value = true;
    place();
  };
  return { preview, previewFixo, isExpanded, card, open, close, onCard, expand };
}

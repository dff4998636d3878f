/** A walk through the parts of the main layout. */
const places = [
  {
    id: "tour-sidebar",
    // On a phone the menu is there, but out of sight: its button stands for it.
    instead: "tour-menu-button",
    title: "Menu Lateral",
    description: "Todos os módulos organizados por área. Use a busca no topo para encontrar qualquer tela rapidamente.",
    side: "right",
  },
  {
    id: "tour-tabs",
    title: "Abas de Navegação",
    description: "Cada tela abre em uma aba. Clique com o botão direito para fixar as que você mais usa.",
    side: "bottom",
  },
  {
    id: "tour-org-selector",
    title: "Seletor de Empresa",
    description: "Troque entre suas empresas cadastradas. Se tiver mais de uma, basta selecionar aqui.",
    side: "bottom",
  },
  {
    id: "help-menu-btn",
    title: "Ajuda",
    description: "Acesse o manual do usuário, vídeos tutoriais no YouTube e este guia de primeiros passos.",
    side: "bottom",
  },
] as const;

const isInSight = (id: string) => Boolean(document.getElementById(id)?.getClientRects().length);

/** What of the place is in sight now, if anything. */
const elementOf = (place: (typeof places)[number]) =>
  [place.id, ...("instead" in place ? [place.instead] : [])].find(isInSight);

/** Starts the walk; `onClosed` runs when it ends, also where there is nothing to show. */
export async function startTour(onClosed: () => void): Promise<void> {
  const steps = places.flatMap((place) => {
    const { title, description, side } = place;
    const id = elementOf(place);
    return id ? [{ element: `#${id}`, popover: { title, description, side } }] : [];
  });
  if (!steps.length) return onClosed();
  const [{ driver }] = await Promise.all([
    import("driver.js"),
    import("driver.js/dist/driver.css"),
    import("./tour.css"),
  ]);
  const tour = driver({
    steps,
    showProgress: true,
    progressText: "{{current}} de {{total}}",
    nextBtnText: "Próximo",
    prevBtnText: "Anterior",
    doneBtnText: "Concluir",
    closeBtnLabel: "Fechar",
    animate: true,
    overlayColor: "black",
    overlayOpacity: 0.6,
    stagePadding: 8,
    stageRadius: 8,
    // `onDestroyed` stays away when somebody is faster than the animation.
    onDestroyStarted: () => {
      tour.destroy();
      onClosed();
    },
  });
  tour.drive();
}

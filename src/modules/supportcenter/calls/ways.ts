/** By what ways the company can call; read once for all conversations. */
import { shallowReactive } from "vue";
import { SupportChannelService } from "../shared/SupportChannelService";
import { WidgetConfigService } from "../shared/WidgetConfigService";

const PHONE = 5;

export const callWays = shallowReactive({
  widgets: {} as Record<string, { allowVideoCalls?: boolean }>,
  hasLine: false,
});

export async function loadCallWays(): Promise<void> {
  try {
    const [widgets, lines] = await Promise.all([
      new WidgetConfigService().listAll(),
      new SupportChannelService().crudList({ type: PHONE, onlyActive: true }),
    ]);
    callWays.widgets = Object.fromEntries(widgets.map((widget) => [widget.id!, widget]));
    callWays.hasLine = lines.length > 0;
  } catch (error) {
    console.warn("[call] Falha ao ler por onde a empresa pode ligar:", error);
  }
}

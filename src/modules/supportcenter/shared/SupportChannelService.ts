/*
 * Reads and writes the channels through which customers reach the company. Channels in the answers
 * pass through normal, so callers compare kinds and notice modes as numbers; on the way out sent
 * changes only the static type, not the data. The create and update methods return the channel as
 * the server answered it and leave record alone. Two further operations build on this: moving
 * cases away from a deleted connection, and keeping a widget's chat channel in step with the
 * widget.
 */
import { CaseService as cases } from "#schema/supportcenter/case/case_calls.js";
import { SupportChannelService as calls } from "#schema/supportcenter/channel/channel_calls.js";
import type { SupportChannelJson } from "#schema/supportcenter/channel/channel_pb.js";
import type { OnceKey } from "@/core/services/once";
import { BaseService } from "@/core/services/BaseService";
import { channelNumber, noticeModeValue, WEB_CHANNEL_TYPE, widgetChannel } from "./channelKinds";

/**
 * These fields are taken out of the schema type and declared again as numbers; a field added here
 * also needs its conversion in normal.
 */
type Coded = "type" | "resolvedNotice" | "csat" | "aiLearning";

/** A channel as the screens hold it: its kind and its notices as numbers. */
export interface SupportChannel extends Omit<SupportChannelJson, Coded> {
  type: number;
  resolvedNotice: number;
  csat: number;
  aiLearning: number;
}

const normal = (channel: SupportChannelJson): SupportChannel => ({
  ...channel,
  type: channelNumber(channel.type),
  resolvedNotice: noticeModeValue(channel.resolvedNotice),
  csat: noticeModeValue(channel.csat),
  aiLearning: noticeModeValue(channel.aiLearning),
});

/** Numbers and names are the same to the server. */
const sent = (channel: SupportChannel) => channel as unknown as SupportChannelJson;

export class SupportChannelService extends BaseService<SupportChannel> {
  override resourceUrl = "/supportcenter/channels";
  override filterModule = "supportcenter.channel";

  override getModel(): SupportChannel {
    return {
      id: "",
      name: "",
      type: 0,
      integrationId: "",
      integrationName: "",
      widgetConfigId: "",
      departmentId: "",
      departmentName: "",
      operatorIds: [],
      deviceReplyUserId: "",
      active: true,
      inboundAddress: "",
      resolvedNotice: 0,
      csat: 0,
      aiLearning: 0,
      autoReply: undefined,
      botPolicy: undefined,
    };
  }

  override async crudList({ type = 0, onlyActive = false }: { type?: number; onlyActive?: boolean } = {}): Promise<
    SupportChannel[]
  > {
    // Spreading 0 or false adds no key, so type 0 means channels of any kind and the filters go
    // out just when set. crudList() sends { filter: {} }, while type 3 sends { filter: {}, type: 3
    // }.
    const request = { filter: {}, ...(type && { type: type as never }), ...(onlyActive && { onlyActive }) };
    return ((await this.call(calls.list, request)).supportChannelList ?? []).map(normal);
  }

  override async crudGet(id: string): Promise<SupportChannel | undefined> {
    const { supportChannel } = await this.call(calls.get, { id });
    // Stays undefined when the answer has no channel; normal would throw on it.
    return supportChannel && normal(supportChannel);
  }

  override async crudCreate(channel: SupportChannel = this.record): Promise<{ record: SupportChannel }> {
    return { record: normal((await this.call(calls.create, { supportChannel: sent(channel) })).supportChannel!) };
  }

  /** Creates a channel; with its idempotency key a retry makes no second one. */
  async createOnce(channel: SupportChannel, once: OnceKey): Promise<SupportChannel> {
    // Calls the server directly because crudCreate takes no key. A retry must pass the same once,
    // since a new key stands for a new creation.
    return normal((await this.call(calls.create, { supportChannel: sent(channel) }, { once })).supportChannel!);
  }

  async updateChannel(channel: SupportChannel): Promise<SupportChannel> {
    // The channel goes out whole and without an update mask, so pass a complete one, not just the
    // changed fields.
    return normal((await this.call(calls.update, { id: channel.id, supportChannel: sent(channel) })).supportChannel!);
  }

  override async crudUpdate() {
    return { record: await this.updateChannel(this.record) };
  }

  override async crudDelete(id = this.record.id): Promise<boolean> {
    await this.call(calls.delete, { id });
    // Reached only when the call did not throw: failure shows as a rejection, not as false.
    return true;
  }

  /** What hung on a deleted connection goes on with this one, if it is of the same kind. */
  async moveCasesFromDeletedIntegration(toIntegrationId: string) {
    const { movedCases = 0, movedChannels = 0 } = await this.call(cases.moveFromDeletedIntegration, {
      toIntegrationId,
    });
    return { movedCases, movedChannels };
  }

  /** Keeps the site chat channel of a widget: its name is the widget's. Nothing is written when nothing changes. */
  async salvaCanalDoWidget(
    widget: { id: string; name: string },
    rules: Partial<SupportChannel> | null = null,
  ): Promise<SupportChannel> {
    const main = widgetChannel(await this.crudList({ type: WEB_CHANNEL_TYPE }), widget.id);
    // Without rules the name alone decides whether to write. Any rules object, even an empty one,
    // leads to a write, because its fields are not compared with the stored ones.
    if (main && !rules && main.name === widget.name) return main;
    const base = main ?? { ...this.getModel(), type: WEB_CHANNEL_TYPE, widgetConfigId: widget.id };
    // The order matters: rules replace stored or default values, and the widget's name comes last
    // so that a name within rules cannot win. An existing channel keeps its id through base, which
    // updateChannel needs.
    const channel = { ...base, ...rules, name: widget.name };
    return main ? this.updateChannel(channel) : (await this.crudCreate(channel)).record;
  }
}

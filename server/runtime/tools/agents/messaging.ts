/*
 * Gives an agent two ways to write beyond its own answer: to another agent through the send
 * function of its context, and to the user through a notice. Both tools check their input first
 * and throw a ToolRefusal before anything goes out; answer wraps the work and is given the heading
 * for errors. The returned sentences are read by the model and tell it what to expect or do next.
 */
import { randomUUID } from 'node:crypto';
import { notifyUser } from '../../../models/notices.ts';
import type { DeliveryMode } from '../../../shared/records/hooks.ts';
import { bare } from '../../../shared/rules/agentId.ts';
import { AGENT_MESSAGE } from '../../../shared/rules/messages/agentPrompts.ts';
import { quotable } from '../../../shared/rules/text/oneLine.ts';
import { readAgentMd } from '../../../storage/personas/index.ts';
import { answer, parameters, TEXT, type ToolFamily, ToolRefusal, textOf } from '../definition.ts';

/** Agents write to each other and to the user. */
export const messagingTools: ToolFamily = ({ agentId, agent, send }) => {
  // An empty name falls back to the id as well, so the receiver always has something to call the
  // sender by.
  const ownName = String(agent?.name || agentId);

  return {
    send_agent_message: {
      description: `Send a direct message to another agent.
USE ONLY when the user or a trigger instruction explicitly calls for contacting another agent, never on your own initiative.
CONVENTION: one question, one answer, then the exchange ENDS. No acknowledgements, no thank-you loops. The other agent is told the same and replies only to an explicit question or request.
By default (intra) the message joins its active chat turn, so a reply may come in this same turn; inter, or without such a turn, it waits as a separate FIFO turn.
Valid ids stand in the "[Available Agents]" section of your system prompt. For durable collaboration suggest a Crew.`,
      parameters: parameters(
        {
          agent_id: { ...TEXT, description: 'Bare agent id, without a prefix' },
          content: {
            ...TEXT,
            description:
              'A complete, self-contained message: the other agent may know nothing of this conversation.',
          },
        },
        { delivery_mode: { ...TEXT, enum: ['intra', 'inter'] } },
      ),
      execute: args =>
        answer('Error sending message', async () => {
          // The id is brought into its bare form before the checks, so that the comparison with
          // the sender, the lookup and the sending all use the same one.
          const target = bare(textOf(args.agent_id).trim());
          const text = textOf(args.content);
          if (!target) throw new ToolRefusal('agent_id is required.');
          if (target === agentId) {
            throw new ToolRefusal(
              'you cannot send a message to yourself. To remind YOURSELF of something later, use register_trigger instead.',
            );
          }
          // Only null means that there is no such agent; one whose text is empty can still be
          // written to.
          if (readAgentMd(target) === null) {
            throw new ToolRefusal(
              `agent "${target}" not found. Check the [Available Agents] section of your system prompt for valid ids.`,
            );
          }
          // Comes last of the checks, so a wrong receiver is reported before a blank message.
          requireContent(text);

          // The receiving model reads the convention together with the text. The display record
          // below takes the bare text, so the rules for the model don't stand in what is shown.
          const content = AGENT_MESSAGE.write({ convention: convention(ownName, agentId), text });
          // Taken once, so that the display record and the inter record carry the same time.
          const timestamp = new Date().toISOString();
          const type = 'agent_msg';
          // Both forms go along whatever mode is asked for: the display record, and an inter
          // record with an id, sender and receiver of its own. Without a delivery_mode, intra is
          // asked for.
          const { deliveryMode, deliveryId } = await send(target, {
            type,
            content,
            modelContent: content,
            display: { kind: 'agent_message', fromAgentId: agentId, fromName: ownName, text, timestamp },
            inter: { id: randomUUID(), type, from: agentId, to: target, content, timestamp },
            deliveryMode: (args.delivery_mode || 'intra') as DeliveryMode,
            preempt: false,
          });
          // Goes by the mode that send reports, not by the one asked for: an intra message waits
          // as a separate turn when the receiver has no active one, and the model must not expect
          // a reply in this turn then.
          return deliveryMode === 'intra'
            ? `Message delivered into agent "${target}"'s active turn (delivery: ${deliveryId}). Their reply may arrive in this turn.`
            : `Message queued as a separate turn for agent "${target}". Their reply, if any, will arrive in a later turn.`;
        }),
    },

    notify_user: {
      description:
        'Send a notice to the USER through the system notification session (the bell-icon session at the top of the chat list): for completed or failed background work, reminders that reached their time and other actionable outcomes, not for routine progress or chat. One-way, short and factual: what happened, and what the user should do next.',
      parameters: parameters({
        content: { ...TEXT, description: 'Plain language, one to three sentences' },
      }),
      execute: args =>
        answer('Error sending notification', () => {
          const content = textOf(args.content);
          requireContent(content);
          // The notice is read outside this chat, so the agent's name is put in front of it.
          notifyUser('agent_notice', `【${ownName}】${content}`, agentId);
          return 'Notification sent to the user. Now also reply briefly in THIS conversation confirming what you notified — the notification lives in a separate system session, so the user still needs a one-line answer here.';
        }),
    },
  };
};

// Sets no condition: the answer is yes whatever the agent or turn.
messagingTools.isNeeded = () => true;

/**
 * Trims for the test only. Text of nothing but spaces or line ends is refused, while other text
 * goes out with its outer spaces kept.
 */
function requireContent(text: string): void {
  if (!text.trim()) throw new ToolRefusal('content is required.');
}

/** Two agents would otherwise thank each other for ever, or answer where only the user reads. */
const convention = (name: string, id: string): string =>
  ` — 来自「${quotable(name)}」(ID: ${id})。对话约定：默认一问一答即结束，除非另有要求；本条消息若没有明确的问题或请求，不要回复。需要回复时用 send_agent_message, agent_id="${id}" —— 注意：你在本回合直接输出的文本对方 Agent 收不到（只有用户能看到），回复对方必须走工具。`;

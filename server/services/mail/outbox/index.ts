/*
 * Carries a mail from its draft to the SMTP server and then a copy into the Sent folder. The
 * item's status in `mail_outbox` decides what may happen next: `enqueue` stores it as `queued`,
 * `send` turns it into `sending` and then `sent`, `failed` or `uncertain`, and only `reconcile` or
 * `resolveUncertain` lead out of `uncertain`. Sending and storing the copy go through one line per
 * item. At a start, `recoverInterrupted` has to run before anything is sent, as it takes each
 * `sending` item for a broken one.
 */
import { randomUUID } from 'node:crypto';
import { t } from '../../../i18n/index.ts';
import { keepTrying } from '../../../models/keepTrying.ts';
import { Lines } from '../../../shared/lines.ts';
import { Refusal } from '../../../shared/refusal.ts';
import { accountRow } from '../accounts/accountRow.ts';
import type { OutboxRow } from '../database/rows.ts';
import type { ImapService, MailBase, OutboxService, OutgoingMessage } from '../types.ts';
import { composeMessage } from './compose.ts';
import { isUncertain, publicSmtpError } from './failure.ts';
import {
  addAttempt,
  addItem,
  announce,
  type Content,
  changeItem,
  endAttempt,
  findItem,
  OUTBOX_COLUMNS,
  refillItem,
} from './items.ts';
import { type Delivery, type Envelope, SmtpClient } from './smtp.ts';
import { tellCutOff } from './tellCutOff.ts';

/**
 * A send is bounded by this socket timeout and by `stop`, not by a total time; a test of an
 * account has a total limit as well.
 */
const SEND_SILENCE_MS = 60_000;
const TEST_SILENCE_MS = 30_000;
/** A server may go on talking without ever letting anybody in. */
const TEST_MS = 40_000;

/**
 * Sends messages once. Each has one identity, stored before anything goes out; when nobody can tell whether it has
 * arrived, it waits for the user or for a look into the Sent folder.
 */
export class Outbox implements OutboxService {
  readonly #mail: MailBase;
  readonly #imap: Pick<ImapService, 'appendToSent' | 'findInSent'>;
  /** One line for each item: it is never sent by two at once. */
  readonly #lines = new Lines();
  /**
   * Aborted by `stop` and never renewed: `send` refuses from then on, and sending again takes a
   * new `Outbox`.
   */
  readonly #end = new AbortController();

  constructor(mail: MailBase, imap: Pick<ImapService, 'appendToSent' | 'findInSent'>) {
    this.#mail = mail;
    this.#imap = imap;
  }

  get(outboxId: string): OutboxRow {
    return findItem(this.#mail.store, outboxId);
  }

  /**
   * Stores the composed message without sending it. With `existing`, that item is filled anew,
   * which `refillItem` allows only while it is `failed`.
   */
  async enqueue(message: OutgoingMessage): Promise<OutboxRow> {
    const { account, draft, to, cc, bcc, existing } = message;
    // The envelope names Bcc recipients too, since the server must deliver to them; the composed
    // message leaves them out.
    const recipients = [...to, ...cc, ...bcc].map(({ address }) => address);
    if (recipients.length === 0) throw new Refusal(400, t('mail.outbox.noRecipient'));
    const messageId = existing?.rfc_message_id ?? `<${randomUUID()}@${account.email.split('@')[1]}>`;
    const envelope: Envelope = { from: account.email, to: recipients };
    const content: Content = {
      draft_id: draft.id,
      draft_key: draft.id,
      ...(draft.version && { draft_version: draft.version }),
      subject: draft.subject,
      raw_mime: await composeMessage(message, messageId),
      envelope_json: JSON.stringify(envelope),
    };
    const { store } = this.#mail;
    return existing
      ? refillItem(store, existing.id, content)
      : addItem(store, account.id, messageId, content);
  }

  /**
   * A second call for the same item waits for the first and then acts on the status that one left:
   * after a success it gets the row and sends nothing.
   */
  send(outboxId: string): Promise<OutboxRow> {
    return this.#lines.run(outboxId, async () => {
      // Asked inside the line, because `stop` may have been called while this one was waiting for
      // its turn.
      if (this.#end.signal.aborted) throw new Refusal(400, t('mail.outbox.closing'));
      const item = this.get(outboxId);
      switch (item.status) {
        case 'sent':
          return item;
        case 'sending':
          throw new Refusal(400, t('mail.outbox.sending'));
        case 'uncertain':
          throw new Refusal(400, t('mail.outbox.blocked'));
        case 'queued':
        case 'failed':
          // Throws unless the server took the mail, so a copy is stored only after a success. If
          // the acceptance couldn't be written down yet, the row still says `sending`;
          // `#storeSent` then leaves it alone and answers it as it is.
          await this.#attempt(item);
          return this.#storeSent(outboxId);
      }
    });
  }

  async retry(outboxId: string): Promise<OutboxRow> {
    const item = this.get(outboxId);
    if (item.status === 'uncertain') throw new Refusal(400, t('mail.outbox.decideFirst'));
    if (item.status === 'failed') changeItem(this.#mail.store, item, { status: 'queued', error: null });
    return this.send(outboxId);
  }

  /**
   * A copy in the Sent folder proves that the mail went out; finding none proves nothing, so the
   * item stays `uncertain`. `found` is true only if this call has settled it.
   */
  async reconcile(outboxId: string): Promise<OutboxRow & { found: boolean }> {
    const item = this.get(outboxId);
    if (item.status !== 'uncertain') return { ...item, found: false };
    const copies = await this.#imap.findInSent(item.account_id, item.rfc_message_id);
    // The user may have decided meanwhile.
    const now = this.get(outboxId);
    if (copies.length === 0 || now.status !== 'uncertain') return { ...now, found: false };
    // The copy that was found is the one in the Sent folder, so none has to be appended.
    return { ...announce(this.#settleAsSent(now, 'stored')), found: true };
  }

  /**
   * The user's word settles an `uncertain` item: `sent` ends the draft and stores a copy,
   * `not_sent` makes it `failed`, from where `retry` may send it again.
   */
  async resolveUncertain(outboxId: string, outcome: unknown): Promise<OutboxRow> {
    const item = this.get(outboxId);
    if (item.status !== 'uncertain') throw new Refusal(400, t('mail.outbox.notUncertain'));
    if (outcome === 'sent') {
      // Has to come before `storeSent`, which passes over items that aren't `sent`. The change is
      // announced there, together with what became of the copy.
      this.#settleAsSent(item, 'pending');
      return this.storeSent(outboxId);
    }
    if (outcome !== 'not_sent') throw new Refusal(400, t('mail.outbox.unknownOutcome'));
    return announce(
      changeItem(this.#mail.store, item, { status: 'failed', error: t('mail.outbox.notSent') }),
    );
  }

  /**
   * For callers outside the item's line. `send` already stands in it and calls `#storeSent`
   * directly, as it would otherwise wait for itself.
   */
  storeSent(outboxId: string): Promise<OutboxRow> {
    return this.#lines.run(outboxId, () => this.#storeSent(outboxId));
  }

  /**
   * Succeeds when a connection can be opened, and sends no message. Errors reach the caller as
   * they come, not as the `Refusal` that a failed send gives.
   */
  async testAccount(accountId: string): Promise<void> {
    const limit = AbortSignal.timeout(TEST_MS);
    (await this.#connect(accountId, TEST_SILENCE_MS, limit)).close();
  }

  /**
   * Answers how many items were found in `sending`. Items that `#fail` marked while the outbox was
   * closing are told here too, but not counted.
   */
  recoverInterrupted(): number {
    const { store } = this.#mail;
    const { changes } = store.run(
      `UPDATE mail_outbox SET status = 'uncertain', error = ?, is_cut_off = 1, updated_at = ?
       WHERE status = 'sending'`,
      t('mail.outbox.interrupted'),
      new Date().toISOString(),
    );
    const cutOff = `SELECT ${OUTBOX_COLUMNS} FROM mail_outbox WHERE is_cut_off = 1`;
    for (const item of store.all<OutboxRow>(cutOff)) {
      // The mark is removed after the telling: if that throws, the item is told at the next start.
      tellCutOff(item);
      store.update('mail_outbox', item.id, { is_cut_off: 0 });
    }
    return changes;
  }

  /**
   * Breaks off open connections, then waits until each line has ended, so that `#fail` can write
   * down the outcome while the database is still open.
   */
  async stop(): Promise<void> {
    this.#end.abort();
    await this.#lines.ended();
  }

  async #attempt(queued: OutboxRow): Promise<void> {
    const { store } = this.#mail;
    const { item, attemptId } = this.#begin(queued);
    // Declared outside the `try` for the sake of `catch`: without a client no text can have left,
    // and the failure is a certain one.
    let client: SmtpClient | undefined;
    try {
      client = await this.#connect(item.account_id, SEND_SILENCE_MS);
      // The row in `item` comes without the message, which is read only once the connection
      // stands.
      const sql = 'SELECT raw_mime FROM mail_outbox WHERE id = ?';
      const { raw_mime: raw } = store.get<{ raw_mime: Buffer }>(sql, item.id)!;
      this.#accept(item, attemptId, await client.send(JSON.parse(item.envelope_json), raw));
    } catch (error) {
      throw this.#fail(item, attemptId, error, client?.hasTextLeft ?? false);
    } finally {
      client?.close();
    }
  }

  #begin(queued: OutboxRow): { item: OutboxRow; attemptId: string } {
    const { store } = this.#mail;
    try {
      // Were this lost with the power, the next start would send the message again.
      return store.lastingTransaction(() => {
        // The status and the record of the attempt are stored together. `addAttempt` takes its
        // number from `begun`, where it is already raised: the first attempt is 1.
        const begun = changeItem(store, queued, {
          status: 'sending',
          attempts: queued.attempts + 1,
          error: null,
        });
        return { item: announce(begun), attemptId: addAttempt(store, begun) };
      });
    } catch (fault) {
      // It isn't on its way, unless somebody has sent it again before this can be stored.
      const end = `UPDATE mail_outbox SET status = 'failed', error = ?, updated_at = ? WHERE id = ? AND status = 'queued'`;
      // With two queued items on a full disk, of which the second is sent again in time, this
      // later marks the first as `failed` and changes no row for the second.
      keepTrying(() => {
        const { changes } = store.run(
          end,
          publicSmtpError(fault, false),
          new Date().toISOString(),
          queued.id,
        );
        if (changes > 0) announce(this.get(queued.id));
      });
      throw fault;
    }
  }

  /** The server has the message, also when the disk has no room to write that down yet. */
  #accept(item: OutboxRow, attemptId: string, delivery: Delivery): void {
    // False during the first run, which happens at once. When a later run succeeds, `send` has
    // long passed its own `#storeSent` without effect, so the copy must be started from here.
    let isLate = false;
    keepTrying(() => {
      this.#storeAccepted(item, attemptId, delivery);
      if (isLate) this.storeSent(item.id).catch(() => {});
    });
    isLate = true;
  }

  #storeAccepted(item: OutboxRow, attemptId: string, { refused, serverMessageId }: Delivery): void {
    const { store } = this.#mail;
    // All or nothing, so that a repeated run after a fault starts from the same state.
    store.transaction(() => {
      // One accepted recipient is enough for `sent`; those refused are named in `error`, which is
      // therefore not proof of a failure.
      const sent = changeItem(store, item, {
        status: 'sent',
        provider_id: serverMessageId ?? item.rfc_message_id,
        sent_at: new Date().toISOString(),
        sent_append_status: 'pending',
        error:
          refused.length > 0
            ? `${t('mail.outbox.partlyRefused', { count: refused.length })} · ${refused.join(', ')}`
            : null,
      });
      endAttempt(store, attemptId, 'accepted', null);
      this.#endDraft(item);
      announce(sent);
    });
  }

  /** Writes down how an attempt has failed; answers what its caller is told. */
  #fail(item: OutboxRow, attemptId: string, error: unknown, hasTextLeft: boolean): Refusal {
    const { store } = this.#mail;
    // An answer of 552 after the text gives `failed`; a connection lost at the same point gives
    // `uncertain`.
    const status = isUncertain(error, hasTextLeft) ? 'uncertain' : 'failed';
    const reason = publicSmtpError(error, hasTextLeft);
    // What stays marked as being sent counts as uncertain after the next start.
    keepTrying(() =>
      store.transaction(() => {
        announce(changeItem(store, item, { status, error: reason }));
        endAttempt(store, attemptId, status, reason);
        // Nobody is there any more to hear of it.
        if (this.#end.signal.aborted) store.update('mail_outbox', item.id, { is_cut_off: 1 });
      }),
    );
    const details = { outboxStatus: status };
    return status === 'uncertain'
      ? new Refusal(409, t('mail.outbox.uncertain'), { details })
      : new Refusal(400, reason, { details });
  }

  /** A failure here never changes that the message was sent. */
  async #storeSent(outboxId: string): Promise<OutboxRow> {
    const { store } = this.#mail;
    const item = this.get(outboxId);
    // Lets both `pending` and `failed` copies through, so calling this again is also how a failed
    // copy is tried once more.
    if (item.status !== 'sent' || item.sent_append_status === 'stored') return item;
    const sql = 'SELECT raw_mime FROM mail_outbox WHERE id = ?';
    const { raw_mime: raw } = store.get<{ raw_mime: Buffer }>(sql, outboxId)!;
    const changes = await this.#imap.appendToSent(item.account_id, raw).then(
      () => ({ sent_append_status: 'stored', sent_append_error: null }) as const,
      () => ({ sent_append_status: 'failed', sent_append_error: t('mail.outbox.noCopy') }) as const,
    );
    return announce(changeItem(store, item, changes), true);
  }

  /**
   * Ends the draft and marks the item in one transaction. Announcing is left to the caller.
   */
  #settleAsSent(item: OutboxRow, copy: 'stored' | 'pending'): OutboxRow {
    const { store } = this.#mail;
    return store.transaction(() => {
      this.#endDraft(item);
      return changeItem(store, item, {
        status: 'sent',
        sent_at: item.sent_at ?? new Date().toISOString(),
        error: null,
        sent_append_status: copy,
        sent_append_error: null,
      });
    });
  }

  /** The draft goes with its mail, unless it was changed since: then it is one that was never sent. */
  #endDraft({ id }: OutboxRow): void {
    const { store } = this.#mail;
    // Runs before the links are cleared, as it finds the draft through `draft_id`. A draft stored
    // with version T1 and now at T2 stays; without a stored version it goes whatever its date.
    store.run(
      `DELETE FROM mail_drafts WHERE EXISTS (SELECT 1 FROM mail_outbox o WHERE o.id = ?
         AND o.draft_id = mail_drafts.id AND coalesce(o.draft_version, mail_drafts.updated_at) = mail_drafts.updated_at)`,
      id,
    );
    store.run(
      'UPDATE mail_outbox SET draft_id = NULL, draft_key = NULL WHERE id = ? AND draft_id NOT NULL',
      id,
    );
  }

  /**
   * The signal of `stop` applies in each case; `limit` can only end a connection sooner.
   */
  #connect(accountId: string, socketTimeout: number, limit = this.#end.signal): Promise<SmtpClient> {
    const account = accountRow(this.#mail.store, accountId);
    const signal = AbortSignal.any([this.#end.signal, limit]);
    return SmtpClient.open(this.#mail, account, { socketTimeout, signal });
  }
}

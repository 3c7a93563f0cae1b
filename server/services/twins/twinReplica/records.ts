/*
 * Holds the state of a twin as one map for each collection, along with the number of the last
 * fact. A fact is first judged against the current records, which yields a list of changes; these
 * are put into the maps, and the former records are kept for an undo. For storage the same state
 * can be written as canonical text, in batches that let other work run in between.
 */
import { setImmediate as nextTurn } from 'node:timers/promises';
import type { AcceptedFact, TwinProjection } from '../../../shared/records/twins.ts';
import {
  COLLECTIONS,
  type Collection,
  canonicalStringify,
  createProjection,
  judgeFact,
  type RecordChange,
  TwinProtocolError,
  type TwinState,
} from '../../../shared/twinProtocol/index.ts';

type Records<Of extends Collection> = Map<string, TwinProjection[Of][string]>;

/** As many texts as are made in a few milliseconds. */
const AT_ONCE = 500;

/** What the confirmed facts of a twin come to. It stays in memory, where a fact touches only what it changes. */
export class TwinRecords {
  readonly entities: Records<'entities'>;
  readonly requests: Records<'requests'>;
  readonly claims: Records<'claims'>;
  readonly responsibilities: Records<'responsibilities'>;
  readonly knowledge: Records<'knowledge'>;
  readonly artifacts: Records<'artifacts'>;
  seq: number;
  activeShellReleaseId: string | null;

  constructor(projection: TwinProjection) {
    // A collection that the stored projection lacks starts out empty.
    const read = <Of extends Collection>(collection: Of): Records<Of> =>
      new Map(Object.entries(projection[collection] ?? {}));
    this.entities = read('entities');
    this.requests = read('requests');
    this.claims = read('claims');
    this.responsibilities = read('responsibilities');
    this.knowledge = read('knowledge');
    this.artifacts = read('artifacts');
    this.seq = projection.seq;
    this.activeShellReleaseId = projection.activeShellReleaseId;
  }

  /**
   * Decides when storing pays off: at four records per fact, a twin of 1000 records is stored
   * again once 250 facts have come.
   */
  get size(): number {
    return COLLECTIONS.reduce((sum, name) => sum + this[name].size, 0);
  }

  all<Of extends Collection>(collection: Of): ReadonlyMap<string, TwinProjection[Of][string]> {
    return this[collection] as Records<Of>;
  }

  /**
   * An arrow function, since `apply` hands it to `judgeFact` on its own, without the object.
   */
  readonly find: TwinState = (collection, key) => this.all(collection).get(key);

  /** Answers what takes the fact back again. */
  apply(fact: AcceptedFact): () => void {
    const { seq, activeShellReleaseId } = this;
    // Facts come without gaps or repeats: after number 7 only number 8 is taken. This is checked
    // before anything changes.
    if (fact.seq !== seq + 1) throw new TwinProtocolError('FACT_SEQUENCE_MISMATCH');
    const changes = judgeFact(this.find, fact);
    const before = changes.map(change => this.#put(change));
    this.seq = fact.seq;
    if (fact.type === 'shell.activated') this.activeShellReleaseId = fact.payload.releaseId;
    return () => {
      // Backwards, in case two changes touched the same record. Facts that were applied later must
      // have been taken back before, or `seq` and the records would no longer agree.
      for (const change of before.reverse()) this.#put(change);
      Object.assign(this, { seq, activeShellReleaseId });
    };
  }

  /** Answers the change that undoes this one. */
  #put({ collection, key, record }: RecordChange): RecordChange {
    const records = this[collection] as Map<string, unknown>;
    const before = { collection, key, record: records.get(key) } as RecordChange;
    // A change without a record deletes the key, so the undo of a new record removes it again.
    if (record) records.set(key, record);
    else records.delete(key);
    return before;
  }

  /**
   * Builds the whole state as one object; `toText` must give exactly its canonical text.
   */
  toProjection(): TwinProjection {
    const { seq, activeShellReleaseId } = this;
    const maps = COLLECTIONS.map(name => [name, Object.fromEntries(this.all(name))]);
    return { ...createProjection(), ...Object.fromEntries(maps), seq, activeShellReleaseId };
  }

  /** The canonical text of the projection, made a few records at a time: no fact may come in meanwhile. */
  async toText(): Promise<Buffer> {
    const pieces: Buffer[] = [];
    const write = (text: string) => pieces.push(Buffer.from(text));
    const writeAll = async (name: Collection) => {
      write(`"${name}":{`);
      const records = this[name] as Map<string, object>;
      // Sorted as text, to match the key order of `canonicalStringify`.
      const keys = [...records.keys()].sort();
      for (let first = 0; first < keys.length; first += AT_ONCE) {
        const texts = keys
          .slice(first, first + AT_ONCE)
          .map(key => `${JSON.stringify(key)}:${canonicalStringify(records.get(key))}`);
        // `join` puts commas within a batch, and each later batch brings the one before it. With
        // 1200 records, those that begin at 500 and 1000 start with a comma.
        write(`${first > 0 ? ',' : ''}${texts.join()}`);
        await nextTurn();
      }
      write('},');
    };
    write(`{"activeShellReleaseId":${JSON.stringify(this.activeShellReleaseId)},`);
    // The keys at the top level must be in alphabetical order too, so `protocolVersion` splits the
    // collections into two groups. A new collection needs its place here as well.
    for (const name of ['artifacts', 'claims', 'entities', 'knowledge'] as const) await writeAll(name);
    write('"protocolVersion":1,');
    for (const name of ['requests', 'responsibilities'] as const) await writeAll(name);
    write(`"seq":${this.seq}}`);
    return Buffer.concat(pieces);
  }
}

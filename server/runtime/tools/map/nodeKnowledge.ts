/*
 * Lets agents manage which knowledge a map node may use, and lets a turn that works for a run look
 * up what its node offers on demand. Attaching goes in two steps: a data reference of the business
 * is found or added, then the node's list of policies is stored again with that reference in it.
 * The tools for runs go through the nodeKnowledge service with the scope of the turn, and take ids
 * of references rather than of documents. GENERAL_KNOWLEDGE names the tools that such a turn has
 * to do without.
 */
import { listDataRefs, listNodeKnowledge } from '../../../models/map/knowledge.ts';
import { businessOfNode } from '../../../models/map/nodes.ts';
import { isFeatureOn } from '../../../storage/settings/index.ts';
import { attempt, NUMBER, parameters, TEXT, type ToolFamily, ToolRefusal, textOf } from '../definition.ts';
import { documentId } from '../knowledge/documentId.ts';
import { show } from './answers.ts';
import { requireNode } from './businessMap.ts';

/** What runs at a node know: agents say it for all runs to come, and look things up in those that they work for. */
export const nodeKnowledgeTools: ToolFamily = ({ map }) => ({
  list_node_knowledge: {
    description:
      "List what knowledge a node's business may use and the node's required and on-demand policies; ids only, no contents.",
    parameters: parameters({ node_id: TEXT }),
    execute: ({ node_id }) =>
      attempt('Error reading node knowledge', () => {
        const nodeId = requireNode(textOf(node_id));
        const businessId = businessOfNode(nodeId) ?? '';
        const refs = listDataRefs(businessId);
        return show({ nodeId, businessId, refs, policies: listNodeKnowledge(nodeId) });
      }),
  },

  attach_node_knowledge: {
    description:
      'Attach a knowledge-base document or a library to a node: required (default) is injected when a run starts, on_demand is looked up by its agents. Without mode or query an existing policy keeps its own.',
    parameters: parameters(
      {
        node_id: TEXT,
        kind: { ...TEXT, enum: ['kb', 'library'] },
        ref_id: { ...TEXT, description: 'Document or library id, not a data-reference id' },
      },
      {
        mode: { ...TEXT, enum: ['required', 'on_demand'] },
        alias: { ...TEXT, description: 'Optional business-specific display name for a new reference' },
        query: {
          ...TEXT,
          description: 'Optional retrieval focus, at most 500 characters; empty string clears it',
        },
      },
    ),
    execute: args =>
      attempt('Error attaching node knowledge', () => {
        const nodeId = requireNode(textOf(args.node_id));
        const businessId = businessOfNode(nodeId) ?? '';
        const { kind, mode } = args;
        if (kind !== 'kb' && kind !== 'library') throw new ToolRefusal('kind must be kb or library.');
        // Both ways can end in an empty id, which the next line refuses before a reference is
        // added.
        const refId = kind === 'kb' ? documentId(args.ref_id) : textOf(args.ref_id).trim();
        if (!refId) throw new ToolRefusal('ref_id required.');
        // A missing mode passes, since the existing policy or the default fills it in below.
        if (mode && mode !== 'required' && mode !== 'on_demand') {
          throw new ToolRefusal('mode must be required or on_demand.');
        }
        // A match needs both kind and id, as a document and a library could share an id. A known
        // reference is used again and the alias given is then ignored.
        const known = listDataRefs(businessId).find(ref => ref.kind === kind && ref.ref_id === refId);
        const dataRefId = known?.id ?? map.addDataRef(businessId, { kind, refId, alias: textOf(args.alias) });

        const policies = listNodeKnowledge(nodeId);
        const index = policies.findIndex(policy => policy.dataRefId === dataRefId);
        // For a new reference the index is -1, and policies[-1] is undefined, so there is no
        // former policy to take over from.
        const former = policies[index];
        // Tests for the key and not for a value: an empty string has to reach the policy to clear
        // the query, while a call without the key keeps the former one.
        const query = 'query' in args ? args.query : former?.query;
        // A policy at on_demand stays there if the call gives only a query; a new one without a
        // mode becomes required.
        const policy = { dataRefId, mode: mode || former?.mode || 'required', query };
        // with() gives a copy in which this policy keeps its place, so changing one doesn't alter
        // the order of the others.
        const changed = index < 0 ? [...policies, policy] : policies.with(index, policy as never);
        // The list is replaced as a whole, so the node's other policies have to be in it.
        const stored = map.replaceNodeKnowledge(nodeId, changed);
        return show({ dataRefId, reusedRef: known !== undefined, policies: stored });
      }),
  },
});

nodeKnowledgeTools.isOfUse = () => isFeatureOn('businessMap');

/** In a turn that works for a run at a node these stand in the place of all other knowledge. */
export const runKnowledgeTools: ToolFamily = ({ scope, nodeKnowledge }) => ({
  map_knowledge_list: {
    gate: 'run',
    description:
      'List the documents and libraries that you may look things up in for this business node. These are the only knowledge sources available through map_knowledge_search/read.',
    parameters: parameters({}),
    async execute() {
      // The scope is asserted, not checked: the tool relies on being offered only in a turn that
      // has one.
      const refs = nodeKnowledge.listOnDemand(scope!);
      return refs.length > 0 ? show({ refs }) : '当前环节没有配置按需知识。';
    },
  },

  map_knowledge_search: {
    gate: 'run',
    description: 'Search one reference from map_knowledge_list. Every search is recorded.',
    parameters: parameters(
      { data_ref_id: TEXT, query: TEXT },
      { limit: { ...NUMBER, description: 'Default 5' } },
    ),
    async execute({ data_ref_id, query, limit }) {
      // limit goes on as given; the default of 5 is not set here.
      const request = { dataRefId: textOf(data_ref_id), query: textOf(query), limit };
      const { text, error } = await nodeKnowledge.searchOnDemand(scope!, request);
      // An error comes back as an ordinary answer that the agent can read. An empty text falls
      // through to it, and then to the fixed sentence.
      return text || error || 'No matching knowledge found.';
    },
  },

  map_knowledge_read: {
    gate: 'run',
    description:
      'Read a page of one reference. A library needs entry_id from a search. Read on with the returned nextOffset.',
    parameters: parameters(
      { data_ref_id: TEXT },
      {
        entry_id: TEXT,
        offset: { ...NUMBER, description: 'Zero-based line, default 0' },
        limit: { ...NUMBER, description: 'Lines, default 200' },
      },
    ),
    // These defaults stand in for undefined only; a null from the agent is passed on.
    async execute({ data_ref_id, entry_id, offset = 0, limit = 200 }) {
      // An empty entry_id becomes null, so that the service sees "no entry" in one form.
      const entryId = textOf(entry_id) || null;
      const request = { dataRefId: textOf(data_ref_id), entryId, offset, limit };
      const { text, error } = await nodeKnowledge.readOnDemand(scope!, request);
      return text || error || 'No knowledge content found.';
    },
  },
});

runKnowledgeTools.isNeeded = () => true;

/** What a turn that works for a run at a node doesn't have, whatever the agent's list of tools says. */
export const GENERAL_KNOWLEDGE = new Set(
  `list_libraries create_library get_library_schema update_library_schema add_to_library list_library_entries
  get_library_entry search_library search_libraries update_library_index delete_library_entry
  resolve_library_reference auto_index_library kb_tree kb_read kb_write kb_edit kb_move kb_delete kb_mkdir kb_search
  list_node_knowledge attach_node_knowledge`.split(/\s+/),
);

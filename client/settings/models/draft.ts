import type { LlmEntry } from '../../../server/shared/records/models.ts';
import { readHeaders, writeHeaders } from '../headers.ts';
import type { ModelOption } from './catalogue.ts';
import { shownName, storedName } from './modelName.ts';
import { highestEffort, type Known, thinkingStyle } from './thinking.ts';

/** A model as the form holds it. An emptied field is the empty text, which tells the backend to forget the value. */
export interface ModelDraft
  extends Omit<
    LlmEntry,
    'temperature' | 'maxTokens' | 'contextLength' | 'reasoningEffort' | 'thinkingEnabled' | 'defaultHeaders'
  > {
  temperature?: number | '';
  maxTokens?: number | '' | null;
  contextLength?: number | '' | null;
  reasoningEffort?: string;
  thinkingEnabled?: boolean | '';
  defaultHeaders?: Record<string, string> | null;
}

/** The headers of a new model, and the example in the empty field. */
export const DEFAULT_HEADERS = '{"User-Agent": "Vantrel/2.0"}';

const DEFAULT_TEMPERATURE = 1;

export function newDraft(name: string): ModelDraft {
  return {
    id: `llm-${Date.now()}`,
    name,
    provider: 'openai',
    apiKey: '',
    model: '',
    baseUrl: '',
    reasoningEffort: 'high',
    thinkingEnabled: '',
    temperature: DEFAULT_TEMPERATURE,
    maxTokens: null,
    contextLength: null,
    defaultHeaders: null,
  };
}

/** The form of a stored model. Its key never comes back to the page: an empty field keeps it. */
export function draftOf(entry: ModelDraft): ModelDraft {
  return { ...entry, model: shownName(entry), apiKey: '', reasoningEffort: entry.reasoningEffort ?? '' };
}

export function headersTextOf({ defaultHeaders }: ModelDraft): string {
  const any = defaultHeaders && Object.keys(defaultHeaders).length > 0;
  return any ? writeHeaders(defaultHeaders) : DEFAULT_HEADERS;
}

/** Fills a form with a model chosen from the catalogue; key, temperature and headers stay as they are. */
export function fillFrom(option: ModelOption, draft: ModelDraft): ModelDraft {
  return {
    ...draft,
    name: option.name,
    provider: option.provider || 'openai',
    model: option.model,
    baseUrl: option.baseUrl,
    contextLength: option.contextLength,
    maxTokens: option.maxTokens,
  };
}

/** The strongest thinking that the catalogue knows for the model. */
export function thinkingDefaults(known: Known): Pick<ModelDraft, 'reasoningEffort' | 'thinkingEnabled'> {
  const style = thinkingStyle(known);
  return {
    reasoningEffort: style === 'effort' ? highestEffort(known) : '',
    thinkingEnabled: style === 'toggle' ? true : '',
  };
}

export type DraftProblem = 'fillName' | 'fillModel' | 'headersInvalid';

/** What is saved of a form, or what is wrong with it. Only the name that was typed lacks the prefix of its format. */
export function finishDraft(
  draft: ModelDraft,
  headersText: string,
  known: Known,
  isNameTyped: boolean,
): { entry: ModelDraft } | { problem: DraftProblem } {
  if (!draft.name.trim()) return { problem: 'fillName' };
  if (!draft.model.trim()) return { problem: 'fillModel' };
  const defaultHeaders = readHeaders(headersText);
  if (!defaultHeaders) return { problem: 'headersInvalid' };
  return {
    entry: {
      ...draft,
      ...finishThinking(draft, known),
      model: isNameTyped ? storedName(draft) : draft.model,
      defaultHeaders,
      temperature: draft.temperature === '' ? DEFAULT_TEMPERATURE : draft.temperature,
      maxTokens: draft.maxTokens || '',
      contextLength: draft.contextLength || '',
    },
  };
}

function finishThinking(
  { reasoningEffort = '', thinkingEnabled }: ModelDraft,
  known: Known,
): Pick<ModelDraft, 'reasoningEffort' | 'thinkingEnabled'> {
  switch (thinkingStyle(known)) {
    case 'toggle':
      return typeof thinkingEnabled === 'boolean'
        ? { reasoningEffort: '', thinkingEnabled }
        : { reasoningEffort, thinkingEnabled };
    case 'effort': {
      const isImpossible = reasoningEffort === 'none' && !known?.supportsNone;
      return { reasoningEffort: isImpossible ? '' : reasoningEffort, thinkingEnabled: '' };
    }
    case 'unsupported':
      return { reasoningEffort: '', thinkingEnabled: '' };
    case 'custom':
      return { reasoningEffort, thinkingEnabled: '' };
  }
}

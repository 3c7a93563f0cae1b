/*
 * Defines the tools with which an agent writes, fills, runs, proves and exports mini apps. Each
 * call turns the agent's text arguments into values, finds the app by its id, hands the work to
 * the apps service and answers with text. Whatever is thrown on the way becomes an answer that
 * starts with the tool's own failure words. Where programs or places to write are concerned, the
 * checks on the agent's rights come before anything is saved or copied.
 */
import { isFeatureOn } from '../../../storage/settings/index.ts';
import { attempt, FLAG, NUMBER, parameters, TEXT, type ToolFamily, textOf } from '../definition.ts';
import {
  movesPrograms,
  parseAppJson,
  readAppFields,
  readWorkflowSteps,
  refusePlaces,
  refusePrograms,
  withFields,
} from './arguments.ts';
import { asText, readFile } from './record.ts';
import { openMiniApp, requireApp } from './requireApp.ts';
import type { AuthoredApp } from './types.ts';

/**
 * Shared by create and update, so both accept the same fields. Structured values travel as JSON
 * text in the arguments ending in _json and are parsed by the readers in arguments.ts.
 */
const FIELDS = {
  title: TEXT,
  icon: { ...TEXT, description: 'Leave empty: a monogram is drawn from the title' },
  tagline: TEXT,
  theme_color: { ...TEXT, description: '#RRGGBB, restrained, readable under white text' },
  button_text: TEXT,
  inputs_json: {
    ...TEXT,
    description: '[{key, label?, type? text|textarea|select, required?, options?, default?}]',
  },
  permissions_json: TEXT,
  ui_json: TEXT,
  ui_schema_json: TEXT,
  components_json: { ...TEXT, description: '{"components/name.js": source}' },
  runtime_json: TEXT,
  verification_json: TEXT,
  runtime_bindings_json: {
    ...TEXT,
    description: 'Where external resources are on this computer: {id: path or URL}',
  },
};
const STEPS = {
  ...TEXT,
  description: '[{title, description, agentId, plandeckId?, stepType? task|plandeck|review, transitions?}]',
};
const APP = { app_id: TEXT };

/** Mini apps: agents write them, bring their programs, run and prove them. */
export const miniAppTools: ToolFamily = ({ agentId, agent, apps }) => ({
  create_vnxapp: {
    description:
      'Create and save a mini app, starting nothing; the [Mini Apps] rules hold. Without ui_json it is a form, which needs steps_json. Answers the saved app as get_vnxapp does: check it.',
    parameters: parameters(
      {},
      { user_input: { ...TEXT, description: 'What the app does' }, steps_json: STEPS, ...FIELDS },
    ),
    // Arguments are read and rights are checked before the service is called, so broken JSON or a
    // refusal leaves no half-made app.
    execute: args =>
      attempt('Failed to create Mini App', async () => {
        const steps = readWorkflowSteps(args);
        const fields = readAppFields(args);
        if (fields.runtime) refusePrograms(agent);
        refusePlaces(fields.permissions, { agentId, agent, apps });
        const description = textOf(args.user_input);
        // Without a title the description serves as one: user_input "Letters" alone gives an app
        // called Letters, with a workflow called "Letters workflow".
        const title = (textOf(args.title) || description).trim();
        const workflow = { title: `${title} workflow`, description, steps };
        // Without steps this is false, and spreading false adds nothing. An empty list is still
        // passed on, so that the service can answer that the workflow has no steps.
        const inline = steps !== undefined && { inlineWorkflow: workflow };
        // The title and description worked out above are spread after the fields and so win over
        // values of the same name in them.
        const { id } = await apps.create({ ...fields, title, description, ...inline, selfGrant: false });
        // Reads the app again instead of echoing the arguments, so the agent sees what was really
        // saved.
        return asText(await apps.read(id));
      }),
  },

  update_vnxapp: {
    description:
      'Change a saved mini app, starting nothing; the [Mini Apps] rules hold. Each field that you send replaces the whole old one, others stay; null, or ui_json {"type":"none"}, removes it. steps_json replaces the steps of a workflow that is not running.',
    parameters: parameters(APP, {
      ...FIELDS,
      workflow_alias: { ...TEXT, description: 'Whose steps; by default those of the first workflow' },
      steps_json: STEPS,
    }),
    nullRemoves: true,
    execute: args =>
      attempt('Failed to update Mini App', async () => {
        const fields = readAppFields(args);
        const steps = readWorkflowSteps(args);
        // A field sent as null is still a key here, so a removal counts as a change. A
        // workflow_alias alone doesn't: it only says whose steps are meant. This comes before the
        // app is looked up.
        if (Object.keys(fields).length === 0 && steps === undefined) {
          return 'Nothing to update: pass at least one field.';
        }
        const { id } = requireApp(args.app_id);
        // Sending programs at all needs the right to run scripts, and that can be told without the
        // stored app. Removing them with null passes this line.
        if (fields.runtime) refusePrograms(agent);
        const workflow = steps === undefined ? undefined : { alias: textOf(args.workflow_alias), steps };
        // Runs inside the update with the app as it is at that moment, so the comparisons and the
        // merge rest on the same state that gets replaced. A refusal thrown in here ends the
        // update before it saves.
        const change = (now: AuthoredApp) => {
          // Catches what the check above can't see: new bindings or input defaults can lead
          // existing programs to another folder although no runtime was sent.
          if (movesPrograms(now, fields)) refusePrograms(agent);
          // The present permissions go along, so only places that are newly asked for are judged.
          // Sending an old one again, say together with a new title, is no reason to refuse.
          refusePlaces(fields.permissions, { agentId, agent, apps }, now.permissions);
          return withFields(now, fields);
        };
        return asText(await apps.update(id, change, workflow));
      }),
  },

  import_vnxapp_files: {
    description:
      'Copy files and folders from your workspace into a mini app: whole projects with binaries and production dependencies. A fault leaves everything as it was. Then declare runtime_json and verification_json, and call verify_vnxapp.',
    parameters: parameters(
      {
        ...APP,
        mappings_json: {
          ...TEXT,
          description: '[{source: path in your workspace, destination: "runtime/web" or "ui-vendor/site"}]',
        },
      },
      {
        mode: {
          ...TEXT,
          enum: ['merge', 'replace'],
          description: 'merge (default) keeps what the source lacks; replace empties each destination',
        },
      },
    ),
    execute: args =>
      attempt('Failed to import Mini App files', async () => {
        const { id } = requireApp(args.app_id);
        const mappings = parseAppJson(args, 'mappings_json');
        // Judged by the destinations before anything is copied; files for the page pass without
        // the right to run scripts.
        if (leadToPrograms(mappings)) refusePrograms(agent);
        // Models may fill an optional argument with an empty string. It becomes undefined here, so
        // the default, merge, applies.
        const imported = await apps.importFiles(id, mappings, { agentId, mode: args.mode || undefined });
        // The platform is null where apps can't have programs, and the advice then leaves
        // runtime_json out.
        const next = imported.platform
          ? 'Declare/update runtime_json and verification_json, then call verify_vnxapp.'
          : 'This computer runs Linux, where apps have no programs of their own: do without runtime_json. Declare/update ui_json and verification_json, then call verify_vnxapp.';
        return JSON.stringify({ ...imported, next }, null, 2);
      }),
  },

  get_vnxapp: {
    description:
      'Read a saved mini app: its texts, page, programs, workflows, and what it asks for and may do.',
    parameters: parameters(APP, {
      file: { ...TEXT, description: 'Answer this file whole, which is otherwise named with its size' },
    }),
    execute: args =>
      attempt('Failed to read Mini App', async () => {
        const app = await apps.read(requireApp(args.app_id).id);
        // A named file is answered raw and whole, which is how the agent gets at a source that the
        // record gives only as a size. An empty name counts as none and gives the record.
        return args.file ? readFile(app, textOf(args.file)) : asText(app);
      }),
  },

  verify_vnxapp: {
    description:
      'Prove that a mini app works: saved state, programs, declared checks, its page, then a real package that is imported and run in a clean place. It takes up to some minutes. Only ready=true means ready; the stages and the reason say what is missing.',
    parameters: parameters(APP),
    // The chat session goes along because the page is opened in the browser of that chat where it
    // can be shown there.
    execute: (args, { toolMeta }) =>
      attempt('Failed to verify Mini App', async () =>
        json(await apps.verify(requireApp(args.app_id).id, toolMeta?.chatSessionId)),
      ),
  },

  start_vnxapp: {
    description:
      'Start the programs of a mini app and wait until they are ready, without opening its page. They run until they are stopped.',
    parameters: parameters(APP, {
      restart: { ...FLAG, description: 'Stop them first, as after a change of files' },
    }),
    // Only a real true restarts; a missing value or a text such as "true" leaves running programs
    // alone.
    execute: args =>
      attempt('Failed to start Mini App runtime', async () =>
        json(await apps.start(requireApp(args.app_id).id, { restart: args.restart === true })),
      ),
  },

  stop_vnxapp: {
    description: 'Stop the programs that the workbench runs for a mini app, and no others.',
    parameters: parameters(APP),
    execute: args =>
      attempt('Failed to stop Mini App runtime', async () =>
        json(await apps.stop(requireApp(args.app_id).id)),
      ),
  },

  get_vnxapp_runtime: {
    description:
      'How the programs of a mini app are now: state, address, last error, and the latest verification.',
    parameters: parameters(APP),
    execute: args =>
      attempt('Failed to read Mini App runtime', async () =>
        json(await apps.runtime(requireApp(args.app_id).id)),
      ),
  },

  get_vnxapp_runtime_logs: {
    description:
      'What a program of a mini app has printed, also in earlier starts that failed. Pass nextCursor as after to go on.',
    parameters: parameters(
      { ...APP, component_id: TEXT },
      {
        run_id: TEXT,
        attempt: NUMBER,
        stream: { ...TEXT, enum: ['stdout', 'stderr', 'host'] },
        after: NUMBER,
        limit: NUMBER,
        tail: { ...FLAG, description: 'false: from the first line on; by default the newest' },
        include_attempts: FLAG,
      },
    ),
    execute: args =>
      attempt('Failed to read Mini App runtime logs', async () => {
        const { id } = requireApp(args.app_id);
        // Turns the argument names into those of the query. The number of the attempt is called
        // start in between, so that it doesn't hide the imported attempt function.
        const { component_id: componentId, run_id: runId, attempt: start, stream, after, limit, tail } = args;
        const query = { componentId, runId, attempt: start, stream, after, limit, tail };
        return json(await apps.logs(id, query, { withAttempts: args.include_attempts === true }));
      }),
  },

  export_vnxapp: {
    description:
      'Write a mini app into a .vnxapp file for another workbench, with its programs, but without data, keys and bindings of this computer. ready says whether it was proven to work elsewhere.',
    parameters: parameters(APP),
    execute: args =>
      attempt('Failed to export Mini App', async () =>
        json(await apps.exportToFile(requireApp(args.app_id).id)),
      ),
  },

  open_vnxapp: {
    description:
      'Show a mini app on the screen "Mini Apps". The user may be on another one, such as the chat, and see no change: say where it is. It starts no workflow, and proves nothing about the app.',
    parameters: parameters(APP),
    // Unlike its neighbours this goes through the workbench's own HTTP route instead of the apps
    // service, and it waits until the page is open or the call fails.
    execute: args =>
      attempt('Mini App open failed', async () =>
        JSON.stringify(await openMiniApp(requireApp(args.app_id).id)),
      ),
  },
});

// A function and not a value, so the setting is read whenever someone asks and not once at
// loading.
miniAppTools.isOfUse = () => isFeatureOn('lightApp');

/**
 * Anything that isn't a list counts as leading to programs, so an agent without the right is
 * refused instead of getting the benefit of the doubt. The word boundary lets "runtime" and
 * "runtime/web" match, but not "runtimes/x" or "ui-vendor/site". One matching destination is
 * enough to refuse the whole import.
 */
const leadToPrograms = (mappings: unknown): boolean =>
  !Array.isArray(mappings) || mappings.some(mapping => /^runtime\b/.test(String(mapping?.destination)));

const json = (value: object): string => JSON.stringify(value, null, 2);

/*
 * Puts the English texts together into one catalogue, in which the name of each import becomes the
 * first part of its dotted keys: `closed` under `proxy` in `mail.ts` is reached as
 * `mail.proxy.closed`. The i18n module imports this catalogue, and the import of `Catalogue` back
 * from there is for the type only, so it is erased and makes no cycle at run time.
 */
import type { Catalogue } from '../../index.ts';
import api from './api.ts';
import appAuthoring from './appAuthoring.ts';
import appBridge from './appBridge.ts';
import appFaults from './appFaults.ts';
import appFiles from './appFiles.ts';
import appPackage from './appPackage.ts';
import appPermissions from './appPermissions.ts';
import appPrograms from './appPrograms.ts';
import appVerification from './appVerification.ts';
import chat from './chat.ts';
import connectors from './connectors.ts';
import crew from './crew.ts';
import damagedFiles from './damagedFiles.ts';
import hooks from './hooks.ts';
import llmError from './llmError.ts';
import mail from './mail.ts';
import map from './map.ts';
import mcp from './mcp.ts';
import permissions from './permissions.ts';
import reasons from './reasons.ts';
import start from './start.ts';
import twins from './twins.ts';
import unsaved from './unsaved.ts';
import workflow from './workflow.ts';

/**
 * A new group of texts must be imported and listed here, and in the Chinese catalogue under the
 * same name, or the catalogue test fails. `satisfies` checks that every leaf is a string, at any
 * depth, yet keeps the exact keys in the type, which an annotation as `Catalogue` would widen to
 * any name.
 */
export default {
  api,
  appAuthoring,
  appBridge,
  appFaults,
  appFiles,
  appPackage,
  appPermissions,
  appPrograms,
  appVerification,
  chat,
  connectors,
  crew,
  damagedFiles,
  hooks,
  llmError,
  mail,
  map,
  mcp,
  permissions,
  reasons,
  start,
  twins,
  unsaved,
  workflow,
} satisfies Catalogue;

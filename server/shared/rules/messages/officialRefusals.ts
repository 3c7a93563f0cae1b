/** How the backend says that an official model can't be used; the code of the reason follows. */
export const OFFICIAL_UNAVAILABLE = '官方模型不可用：';

/** Why an official model can't be used now, by the code with which the backend refuses it. */
export const OFFICIAL_REFUSALS = {
  'en-US': {
    unmanaged_key: 'This Key is not linked to an employee. Ask your administrator to issue a new one.',
    disabled_by_company: 'The organization channel is off. Contact your administrator to enable it.',
    employee_disabled: 'Your employee account has been disabled. Official models are unavailable.',
    key_disabled: 'This official Key has been disabled. Ask your administrator to issue a new one.',
    key_unavailable: 'This official Key is unavailable. Sync now or contact your administrator.',
    key_expired: 'This official Key has expired. Sync for a replacement or contact your administrator.',
    billing_suspended: 'Organization billing is suspended. Contact your administrator.',
    balance_exhausted: 'Available points are exhausted. Ask your administrator to recharge, then sync.',
    daily_limit_reached:
      'Today’s quota is exhausted. Try again tomorrow or ask your administrator to adjust it.',
    reconciliation_required:
      'Reports older than six days remain unconfirmed, so official calls are paused. Sync now; if that does not help, your administrator has to reconcile them.',
    official_context_missing:
      'This official model has no Key here. Bind your Key in the system health settings.',
    official_key_unavailable:
      'This official model has no Key here. Bind your Key in the system health settings.',
    official_model_withdrawn: 'Your organization no longer offers this model. Choose another one.',
    price_unavailable: 'This official model has no price yet. Sync in the system health settings.',
    channel_unconfirmed:
      'The organization server has not confirmed the official models yet. Sync in the system health settings.',
  },
  'zh-CN': {
    unmanaged_key: '这个 Key 没有关联员工。请联系管理员重新发放。',
    disabled_by_company: '组织通道已关闭。请联系管理员启用。',
    employee_disabled: '你的员工账号已停用，无法使用官方模型。',
    key_disabled: '这个官方 Key 已停用。请联系管理员重新发放。',
    key_unavailable: '这个官方 Key 不可用。请立即同步，或联系管理员。',
    key_expired: '这个官方 Key 已过期。请同步以获取新的 Key，或联系管理员。',
    billing_suspended: '组织的计费已暂停。请联系管理员。',
    balance_exhausted: '可用积分已用完。请联系管理员充值，然后同步。',
    daily_limit_reached: '今日额度已用完。请明天再试，或联系管理员调整。',
    reconciliation_required:
      '有超过六天仍未确认的上报，官方模型暂停使用。请立即同步；若仍未恢复，需要管理员核对。',
    official_context_missing: '这个官方模型在本机没有 Key。请在「系统健康」中绑定 Key。',
    official_key_unavailable: '这个官方模型在本机没有 Key。请在「系统健康」中绑定 Key。',
    official_model_withdrawn: '你的组织不再提供这个模型，请选择其他模型。',
    price_unavailable: '这个官方模型还没有价格。请在「系统健康」中同步。',
    channel_unconfirmed: '组织服务器尚未确认官方模型。请在「系统健康」中同步。',
  },
};

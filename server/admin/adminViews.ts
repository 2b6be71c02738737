/**
 * Holds the title and the query of each administration table. The keys serve as values of the
 * "view" parameter and form the AdminView type, so a new entry also brings its link and page. The
 * queries take no parameters and return at most 500 rows, newest first. Times are moved by eight
 * hours inside SQLite: 20:30 becomes 04:30 on the next day, and a null time stays null. The column
 * name goes into the SQL as it is, so pass fixed names, never input.
 */
const inBeijing = (column: string): string => `datetime(${column}, '+8 hours')`;

/** The tables of the administration pages; the names of their columns are what the reader sees. */
export const adminViews = {
  users: {
    title: '用户',
    sql: `select account_id as "账号 ID", username as "名称", permanent as "永久积分", monthly as "月卡积分",
        (select coalesce(sum(points), 0) from holds where user_id = users.id and is_open = 1) as "预占",
        used as "累计消耗", ${inBeijing('created_at')} as "注册时间"
      from users order by created_at desc limit 500`,
  },
  jobs: {
    title: '任务',
    sql: `select username as "用户", case media when 'image' then '图片' else '视频' end as "类型",
        json_extract(request, '$.modelId') as "模型", status as "状态",
        (select count(*) from artifacts where job_id = jobs.id) || ' / ' || json_extract(request, '$.fileCount') as "成果",
        (select charged from holds where kind = media and subject = jobs.id) as "积分",
        error_message as "说明", ${inBeijing('jobs.created_at')} as "创建时间"
      from jobs join users on users.id = user_id order by jobs.created_at desc limit 500`,
  },
  orders: {
    title: '订单',
    sql: `select order_no as "订单号", username as "用户", plan_id as "套餐", channel as "渠道", status as "状态",
        ${inBeijing('orders.created_at')} as "创建时间", ${inBeijing('paid_at')} as "支付时间"
      from orders join users on users.id = user_id order by orders.created_at desc limit 500`,
  },
  feedback: {
    title: '反馈',
    sql: `select username as "用户", message as "内容", contact as "联系方式", app_version as "版本",
        ${inBeijing('feedback.created_at')} as "时间"
      from feedback join users on users.id = user_id order by feedback.created_at desc limit 500`,
  },
};

export type AdminView = keyof typeof adminViews;
